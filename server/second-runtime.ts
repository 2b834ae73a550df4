// The second runtime: every service that a location has for conversations under "/api/". Loaded when somebody first asks
// for one. What these stand on comes along by itself; services that all locations share are the application's own.

import { LayerNode } from "#server/runtime/layer-node.ts"

export const secondRuntime = LayerNode.group([])
