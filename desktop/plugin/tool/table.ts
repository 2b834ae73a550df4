// The agent's product tools. Each name gets the prefix "quorvel_".

import { capabilityTools } from "./capability.ts"
import { latexEdit } from "./latex/edit.ts"
import { latexImport } from "./latex/import.ts"
import { latexCreate, latexCurrent, latexTools } from "./latex/project.ts"
import type { Tool } from "./tool.ts"

export const TOOLS: Record<string, Tool> = {
  latex_current: latexCurrent,
  latex_tools: latexTools,
  latex_edit: latexEdit,
  latex_create: latexCreate,
  latex_import: latexImport,
  ...capabilityTools
}
