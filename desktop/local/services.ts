// Opens the services that the routes use.

import { join } from "node:path"
import type { Recovery } from "#common/node/sqlite-recovery.ts"
import { createTokens } from "#desktop/local/account.ts"
import { openKnowledge } from "#desktop/local/knowledge/knowledge.ts"
import { KNOWLEDGE_MIGRATIONS, KNOWLEDGE_REPAIR } from "#desktop/local/knowledge/tables.ts"
import { openLatex } from "#desktop/local/latex/latex.ts"
import { LATEX_MIGRATIONS, LATEX_REPAIR } from "#desktop/local/latex/tables.ts"
import { type Migration, openDatabase } from "#desktop/local/storage/database.ts"
import { createFileAddresses } from "#desktop/local/storage/files.ts"
import { openKey } from "#desktop/local/storage/key.ts"
import { type CompilerOptions, openCompiler } from "#desktop/local/tex/compiler.ts"
import { JOB_MIGRATIONS } from "#desktop/local/tex/jobs.ts"

export type Services = ReturnType<typeof openServices>

/** Each feature defines its tables beside its code. */
const MIGRATIONS: readonly Migration[] = [...LATEX_MIGRATIONS, ...JOB_MIGRATIONS, ...KNOWLEDGE_MIGRATIONS]

/** `isRestart` tells that open pages may have state from an earlier process. */
export function openServices(
  directory: string,
  compilerOptions?: CompilerOptions,
  isRestart = true,
  onRecovered?: (recovery: Recovery) => void
) {
  const key = openKey(directory)
  const database = openDatabase(join(directory, "local.db"), MIGRATIONS, {
    deletableTables: ["latex_project", "latex_file", "knowledge_document"],
    repairs: [LATEX_REPAIR, KNOWLEDGE_REPAIR],
    ...(onRecovered && { onRecovered })
  })
  const latex = openLatex(database, isRestart)
  const compiler = openCompiler({ directory, database, latex }, compilerOptions)
  const knowledge = openKnowledge(directory, database)
  return {
    directory,
    database,
    tokens: createTokens(key),
    files: createFileAddresses(key),
    latex,
    compiler,
    knowledge,
    async close() {
      latex.texts.close()
      await Promise.all([compiler.close(), knowledge.parseQueue.close()])
      database.close()
    }
  }
}
