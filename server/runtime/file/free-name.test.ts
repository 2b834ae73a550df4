import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { moveToFreeName } from "#server/runtime/file/free-name.ts"
import { scratchFolder } from "#test/scratch.ts"

const memoryDisk = "/dev/shm"

it.each(["the same disk", "another disk"])("keeps each version of a file that is moved to %s at once", async (disk) => {
  if (disk === "another disk" && !existsSync(memoryDisk)) return
  const texts = Array.from({ length: 40 }, (_, index) => `第${index}段`)
  const folder = scratchFolder(Object.fromEntries([...texts, "第0段"].map((text, index) => [`${index}`, text])))
  const target = disk === "another disk" ? mkdtempSync(join(memoryDisk, "quorvel-")) : join(folder, "新")
  try {
    const nameOf = (number: number) => join(target, `${number}`, "论文.tex")
    await Promise.all(texts.map((_, index) => moveToFreeName(join(folder, `${index}`), nameOf)))
    await moveToFreeName(join(folder, "40"), nameOf)
    const found = readdirSync(target).map((number) => readFileSync(join(target, number, "论文.tex"), "utf8"))
    assert.sameMembers(found, texts)
    assert.deepStrictEqual(readdirSync(folder), disk === "another disk" ? [] : ["新"])
  } finally {
    rmSync(target, { recursive: true })
  }
})
