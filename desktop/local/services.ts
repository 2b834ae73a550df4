// What the routes work with, opened once for the folder of the local services.

import { join } from "node:path"
import { createTokens } from "./account/tokens.ts"
import { openKnowledge } from "./knowledge/knowledge.ts"
import { KNOWLEDGE_MIGRATIONS } from "./knowledge/tables.ts"
import { openLatex } from "./latex/latex.ts"
import { LATEX_MIGRATIONS } from "./latex/tables.ts"
import { type Migration, openDatabase } from "./storage/database.ts"
import { createFileAddresses } from "./storage/files.ts"
import { openKey } from "./storage/key.ts"
import { type CompilerOptions, openCompiler } from "./tex/compiler.ts"
import { JOB_MIGRATIONS } from "./tex/jobs.ts"

export type Services = ReturnType<typeof openServices>

/** Each feature keeps its tables in a list beside its code, and is named here. */
const MIGRATIONS: readonly Migration[] = [...LATEX_MIGRATIONS, ...JOB_MIGRATIONS, ...KNOWLEDGE_MIGRATIONS]

/** After a restart, pages are still open that know an earlier process. */
export function openServices(directory: string, compiling?: CompilerOptions, isRestart = true) {
  const key = openKey(directory)
  const database = openDatabase(join(directory, "local.db"), MIGRATIONS)
  const latex = openLatex(database, isRestart)
  const compiler = openCompiler({ directory, database, latex }, compiling)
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
      await Promise.all([compiler.close(), knowledge.intake.close()])
      database.close()
    }
  }
}
