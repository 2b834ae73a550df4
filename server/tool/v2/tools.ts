// The built-in tools of every location.

import { LayerNode } from "#server/runtime/layer-node.ts"
import { globTool } from "#server/tool/v2/glob.ts"
import { grepTool } from "#server/tool/v2/grep.ts"
import { patchTool } from "#server/tool/v2/patch/patch.ts"
import { questionTool } from "#server/tool/v2/question/tool.ts"
import { readTool } from "#server/tool/v2/read/read.ts"
import { shellTool } from "#server/tool/v2/shell.ts"
import { skillTool } from "#server/tool/v2/skill.ts"
import { todoWriteTool } from "#server/tool/v2/todo-write.ts"
import { webFetchTool } from "#server/tool/v2/web/fetch.ts"
import { webSearchTool } from "#server/tool/v2/web/search.ts"
import { writeTool } from "#server/tool/v2/write.ts"

/** In the order in which they are offered to models. */
export const locationTools = LayerNode.group([
  questionTool,
  shellTool,
  readTool,
  globTool,
  grepTool,
  writeTool,
  patchTool,
  webFetchTool,
  webSearchTool,
  todoWriteTool,
  skillTool
])
