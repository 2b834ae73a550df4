/*
 * Takes one document through a failure, a newer reader and a replacement, in a database of its
 * own, and checks what `nextToParse` offers in between.
 */
import { join } from "node:path"
import { expect, onTestFinished, test } from "vitest"
import { createDocuments } from "#desktop/local/knowledge/documents.ts"
import { KNOWLEDGE_MIGRATIONS } from "#desktop/local/knowledge/tables.ts"
import { openDatabase } from "#desktop/local/storage/database.ts"
import { scratchFolder } from "#test/scratch.ts"

test("a scan that an earlier version couldn't read is read again, unless a copy with text replaces it meanwhile", () => {
  const database = openDatabase(join(scratchFolder(), "local.db"), KNOWLEDGE_MIGRATIONS)
  onTestFinished(() => database.close())
  const { add, nextToParse, storeFailure } = createDocuments(database)
  const upload = (hash: string) => add("my-knowledge", [{ name: "县志.pdf", hash, size: 1 }])

  upload("scan")
  storeFailure(nextToParse()!, "扫描件")
  expect(nextToParse()).toBeUndefined()

  // Makes the row look as if an older reader had parsed it, so it is due again despite its status.
  database.run("UPDATE knowledge_document SET reader = reader - 1")
  const scan = nextToParse()!
  expect(scan).toMatchObject({ hash: "scan", status: "failed", attempts: 0 })
  upload("copy")
  // `scan` still has the old hash, so this late failure is ignored and the copy stays waiting.
  storeFailure(scan, "扫描件")
  expect(nextToParse()).toMatchObject({ hash: "copy", status: null })
})
