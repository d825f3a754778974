#pragma once
// As much of SNMP version 1 as it takes to read three objects of a printer, with the community "public".

#include "kxlib/files/unique_fd.h"
#include "kxlib/threads/abort.h"

#include <string>
#include <string_view>

namespace epson {

struct SNMPOBJECT {  // both as the content bytes of their BER encoding
    std::string_view request_id, object_id;
};
// 1.3.6.1.4.1.1248.1.2.2.1.1.1.4.1
inline constexpr SNMPOBJECT PRINTER_STATUS{{"\0", 1}, "\x2b\x06\x01\x04\x01\x89\x60\x01\x02\x02\x01\x01\x01\x04\x01"};
// 1.3.6.1.2.1.25.3.2.1.3.1
inline constexpr SNMPOBJECT DEVICE_DESCRIPTION{"\x2e\x90\xc4\x7a", "\x2b\x06\x01\x02\x01\x19\x03\x02\x01\x03\x01"};
// 1.3.6.1.4.1.1248.1.2.2.2.1.1.2.1.1
inline constexpr SNMPOBJECT FIRMWARE_VERSION{"\x19\x65\x9d\x43",
                                             "\x2b\x06\x01\x04\x01\x89\x60\x01\x02\x02\x02\x01\x01\x02\x01\x01"};

class SNMPCLIENT {
public:
    bool open(const std::string& address, const ABORTFLAG& stop);
    bool isOpen() const { return bool(socket_); }

    // This gives the bytes of the object's value. They are empty when no answer has come within five seconds.
    std::string get(const SNMPOBJECT& object, const ABORTFLAG& stop);
    std::string text(const SNMPOBJECT& object, const ABORTFLAG& stop);  // up to a zero byte

private:
    UniqueFd socket_;
};

}  // namespace epson
