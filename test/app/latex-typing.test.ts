// Typing in the real window beside a colleague, with an input method, and while the local services die.

import { expect, test } from "vitest"
import * as z from "zod/mini"
import { openDesk } from "#test/desk.ts"
import { openEditor } from "#test/local/editor.ts"
import { ask, logOf } from "./shell/bridge.ts"

/**
 * Picks the id out of an answer and throws if there is none, as with a failed call.
 */
const withID = z.object({ value: z.object({ id: z.string() }) })

test("no letter is lost or doubled by an input method, a colleague, undo, or killed services", async () => {
  await using desk = await openDesk()
  const { app, page } = desk
  desk.model.say("好")
  await desk.send("开始写论文")
  await page.getByText("好", { exact: true }).waitFor()
  const project = { product: "latex", action: "create", title: "绿地", engine: "xelatex" } as const
  const projectID = withID.parse(await ask(page, "quorvel.manageProject", project)).value.id
  const read = () => ask(page, "quorvel.latex.read", projectID, "main.tex")
  // Polls, because an edit reaches the stored file some time after it is typed.
  const isStored = (content: string) => expect.poll(read).toMatchObject({ value: { content } })

  const ticket = await ask(page, "quorvel.latex.collaboration", withID.parse(await read()).value.id)
  if (!ticket.ok) throw new Error("The colleague got no ticket")
  const peer = openEditor({ socketURL: ticket.value.url, token: ticket.value.token }, ticket.value.fileID)
  await peer.saved()
  peer.shared.delete(0, peer.shared.length)
  // The letter 𝑥 takes two UTF-16 units and the line ends with two characters, so a position
  // counted wrongly would damage the text.
  peer.shared.insert(0, "引言𝑥。\r\n")
  await peer.saved()

  const detail = JSON.stringify({ module: "latex", title: "LaTeX", workspaceIntent: "navigate", projectID })
  await page.evaluate(`dispatchEvent(new CustomEvent("quorvel:tool-result", { detail: ${detail} }))`)
  const source = page.locator(".cm-content:not([aria-readonly])")
  await source.click()
  await app.press("Control+Home")
  // The composition is still open while the colleague's text arrives. Its letters must not be
  // stored: the expected text holds just 方法.
  await app.compose("fang")
  peer.shared.insert(peer.shared.length, "同事的段落")
  await source.getByText("同事的段落").waitFor()
  await app.compose("fangfa", "方法")
  await isStored("方法引言𝑥。\r\n同事的段落")
  // Undo takes back the user's own word and leaves the colleague's paragraph.
  await app.press("Control+z")
  await isStored("引言𝑥。\r\n同事的段落")
  peer.close()

  // End stops after the full stop, ArrowLeft steps before it, and Shift+ArrowLeft selects 𝑥 as a
  // whole, which the next input replaces.
  for (const key of ["End", "ArrowLeft", "Shift+ArrowLeft"]) await app.press(key)
  await page.keyboard.insertText("𝑦")
  // The service writes its process id to its log. SIGKILL gives it no chance to store anything
  // before it ends.
  process.kill(Number(/ready \{ pid: (\d+)/.exec(logOf(app.userData, "local"))?.[1]), "SIGKILL")
  // Typed while the service is down, so these letters have to wait in the page until it is back.
  await app.type("abc")
  await page.getByText("已保存", { exact: true }).waitFor()
  await isStored("引言𝑦abc。\r\n同事的段落")
})
