// What a flag costs a logic while traces are off. It takes no memory, and asks no service of the host.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include "bl/features/feature_flags.h"
#include "testing/product/product_test.h"
