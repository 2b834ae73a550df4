import { expect, onTestFinished, test, vi } from "vitest"
import { Doc, encodeStateAsUpdate } from "yjs"
import { undoableEdits } from "#common/latex/undoable.ts"
import { openServices } from "#desktop/local/services.ts"
import { scratchFolder } from "#test/scratch.ts"

test("after a start of the app, the edit history of a text is dropped, and a restart of the process keeps it", async () => {
  const directory = scratchFolder()
  function start({ isRestart }: { isRestart: boolean }) {
    const { latex, close, database } = openServices(directory, undefined, isRestart)
    onTestFinished(close)
    const edit = (fileID: string) => {
      const document = new Doc({ gc: false })
      latex.texts.attach(fileID, document, () => undefined)
      const shared = document.getText("codemirror")
      return { shared, document, text: () => shared.toString(), size: () => encodeStateAsUpdate(document).length }
    }
    return { ...latex, edit, close, database }
  }

  const first = start({ isRestart: false })
  const file = { path: "a.tex", content: Buffer.from("甲".repeat(1000)) }
  const { id: projectID } = first.projects.create({ title: "论文", engine: "xelatex", mainFile: file.path }, [file])
  const { id } = first.files.get(projectID, file.path)
  const editor = first.edit(id)
  for (let offset = 0; offset < 1000; offset += 2) editor.shared.insert(offset, "乙")
  first.texts.transaction(projectID, (edit) => edit(id, [{ from: 0, to: 1, insert: "首" }], { isUndoable: true }))
  const text = editor.text()
  const size = editor.size()
  const noted = undoableEdits(editor.document).toArray()
  expect(noted).toHaveLength(1)
  await first.close()

  const restarted = start({ isRestart: true }).edit(id)
  expect([restarted.text(), restarted.size()]).toEqual([text, size])
  vi.spyOn(console, "warn").mockReturnValue()
  const full = start({ isRestart: false })
  full.database.get("PRAGMA query_only = 1")
  const editable = full.edit(id)
  expect([editable.text(), editable.size()], "where nothing can be written").toEqual([text, size])
  await full.close()

  const later = start({ isRestart: false })
  const fresh = later.edit(id)
  expect(fresh.text()).toBe(text)
  expect(fresh.size()).toBeLessThan(size / 2)
  expect(undoableEdits(fresh.document).toArray()).toEqual(noted)
  // Another editor gets the same state.
  fresh.document.destroy()
  expect(encodeStateAsUpdate(later.edit(id).document)).toEqual(encodeStateAsUpdate(fresh.document))
})
