// The services of a location for conversations under "/api/", loaded with the first such request. Their dependencies
// are included automatically.

import { AgentV2 } from "#server/config/v2/agent.ts"
import { CommandV2 } from "#server/config/v2/command.ts"
import { ReferenceGuidance } from "#server/config/v2/context/references.ts"
import { SystemContextRegistry } from "#server/config/v2/context/registry.ts"
import { SkillGuidance } from "#server/config/v2/context/skills.ts"
import { pluginInternal, waitForInternalPlugins } from "#server/config/v2/plugin/internal.ts"
import { PluginV2 } from "#server/config/v2/plugin/plugin.ts"
import { CatalogPlugins } from "#server/config/v2/plugin/provider-host.ts"
import { RepositoryCache } from "#server/config/v2/reference/cache.ts"
import { ReferenceV2 } from "#server/config/v2/reference/reference.ts"
import { SkillV2 } from "#server/config/v2/skill.ts"
import { SessionStore } from "#server/history/v2/store.ts"
import { repositoryCache } from "#server/project/v2/repository-cache.ts"
import { SnapshotV2 } from "#server/project/v2/snapshot.ts"
import { CatalogV2 } from "#server/provider/v2/catalog.ts"
import { Integration } from "#server/provider/v2/integration.ts"
import { catalogPlugins } from "#server/provider/v2/plugins.ts"
import { LayerNode, type Replacement } from "#server/runtime/layer-node.ts"
import { SessionCommandV2 } from "#server/session/v2/command.ts"
import { SessionExecution } from "#server/session/v2/execution.ts"
import { ControlPlaneMoveSession } from "#server/session/v2/move.ts"
import { SessionRevertV2 } from "#server/session/v2/revert.ts"
import { SessionRunner } from "#server/session/v2/runner/runner.ts"
import { SessionV2 } from "#server/session/v2/session.ts"
import { environmentContext, instructionContext } from "#server/session/v2/system-context.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { PermissionSaved } from "#server/tool/v2/permission/saved.ts"
import { QuestionV2 } from "#server/tool/v2/question/question.ts"
import { ToolRegistryV2 } from "#server/tool/v2/registry.ts"
import { locationTools } from "#server/tool/v2/tools.ts"

export const services = LayerNode.group([
  // One per line, sorted by name.
  AgentV2.node,
  CatalogV2.node,
  CommandV2.node,
  ControlPlaneMoveSession.node,
  environmentContext,
  instructionContext,
  Integration.node,
  PermissionSaved.node,
  PermissionV2.node,
  pluginInternal,
  PluginV2.node,
  QuestionV2.node,
  ReferenceGuidance.node,
  ReferenceV2.node,
  SessionCommandV2.node,
  SessionExecution.node,
  SessionRevertV2.node,
  SessionRunner.node,
  SessionStore.node,
  SessionV2.node,
  SkillGuidance.node,
  SkillV2.node,
  SnapshotV2.node,
  SystemContextRegistry.node,
  ToolRegistryV2.node,
  // The order of these tools is that in which models see them.
  locationTools
])

/** Implementations for services that earlier folders only declare. */
export const slots: readonly Replacement[] = [
  [CatalogPlugins.node, catalogPlugins],
  [RepositoryCache.node, repositoryCache]
]

/** Requests wait until the registries of a new location are filled. */
export const ready = waitForInternalPlugins
