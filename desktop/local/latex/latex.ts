// LaTeX projects on this computer. The database is their only truth, and every change is one transaction.

import type { Database } from "../storage/database.ts"
import { createFiles } from "./files/files.ts"
import { createProjects } from "./projects/projects.ts"
import { createProposals } from "./proposals/proposals.ts"
import { createTexts } from "./shared-text/texts.ts"

export type Latex = ReturnType<typeof openLatex>

export function openLatex(database: Database, isRestart: boolean) {
  const proposals = createProposals(database)
  const texts = createTexts(database, proposals, isRestart)
  const files = createFiles(database, texts)
  return { texts, files, projects: createProjects(database, files), proposals }
}
