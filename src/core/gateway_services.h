// gateway_services.h
// The services of a system's gateway. That of system NN is "vemgwNN", the port 33NN, and for
// protected conversations "vemgwNNs", which is 48NN.
#pragma once

#include "text/record_texts.h"

struct GatewayServiceName {
  explicit GatewayServiceName(i32 system_number, bool is_protected = false);
  // Of a number as text. One digit alone counts too.
  explicit GatewayServiceName(TextView system_number, bool is_protected = false);
  VEM_UC text[16];
};

// Puts the port in place of such a name; any other text stays. It never grows.
void turn_service_into_port(VEM_UC* service);
