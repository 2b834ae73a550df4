// The second runtime: every service that a location has for conversations under "/api/". Loaded when somebody first asks
// for one. What these stand on comes along by itself; services that all locations share are the application's own.

import { CatalogV2 } from "#server/provider/v2/catalog.ts"
import { Integration } from "#server/provider/v2/integration.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { QuestionV2 } from "#server/tool/v2/question/question.ts"

export const secondRuntime = LayerNode.group([
  // One line each, in the order of their names.
  CatalogV2.node,
  Integration.node,
  PermissionV2.node,
  QuestionV2.node
])
