#pragma once

#include "PacketTunnel_Tellun/network/NetworkUtilities.h"
