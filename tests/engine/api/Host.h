/* The host's side in C: its compiler sees the header too. */
#include "engine/api/engine.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Options for user "user" at vpn.tellun.example, with self-healing at heal.tellun.example. */
ConnectOptions connectOptions(int tun, const char* address, int selfHealingPort);

#ifdef __cplusplus
}
#endif
