#include "winapi/machine.h"

#include "bl/product/machine_id.h"
#include "console.h"
#include "tuva/text.h"
#include "winapi/machine/disks.h"

namespace host {

extern const Command kMachine{
    "machine", "[disk SERIAL]", "says the machine's id, or gives the machine another disk",
    [](Console& console, Arguments arguments) {
        if (arguments.empty()) {
            tuva::string16_t id;
            if (Failed(tuva::Get<product_platform::IMachineId>(*console.host.locator)->GetMachineId(id)))
                throw std::runtime_error("the machine has no id");
            return console.Say("The machine's id is " + std::string(tuva::text::Utf16ToUtf8(id)) + ".");
        }
        if (arguments.size() != 2 || arguments[0] != "disk")
            throw std::runtime_error("say disk and a serial number");
        winapi::Machine::Current().disks().SetSerial(0, arguments[1]);
        console.Say("The disk is changed; the product notices at its next start.");
    }};

}  // namespace host
