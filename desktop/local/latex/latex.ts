// The local LaTeX projects. They are stored only in the database, and each change is a transaction.

import { createEncodings } from "#desktop/local/latex/encoding/encodings.ts"
import { createFiles } from "#desktop/local/latex/files/files.ts"
import { createProjects } from "#desktop/local/latex/projects/projects.ts"
import { createProposals } from "#desktop/local/latex/proposals/proposals.ts"
import { createTexts } from "#desktop/local/latex/shared-text/texts.ts"
import type { Database } from "#desktop/local/storage/database.ts"

export type Latex = ReturnType<typeof openLatex>

export function openLatex(database: Database, isRestart: boolean) {
  const proposals = createProposals(database)
  const texts = createTexts(database, proposals, isRestart)
  const files = createFiles(database, texts)
  const encodings = createEncodings(files, texts)
  return { texts, files, encodings, projects: createProjects(database, files), proposals }
}
