import { expect, onTestFinished, test } from "vitest"
import { SessionDocumentRegistry } from "#renderer/session/documents/registry.ts"
import { ACCOUNT, mountShell } from "#renderer/test/shell.ts"
import { immersiveLayout } from "#renderer/workbench/immersive/layout.ts"

test.each([
  [[800, 400, 320, false], { width: 776, max: 228, expanded: false, height: 42 }],
  [[2000, 900, Number.NaN, false], { width: 1040, max: 621, expanded: true, height: 240 }],
  [[800, 500, 900, true], { max: 328, expandedHeight: 328, height: 42 }]
] as const)("the layout for %j is %j", ([width, height, preferred, collapsed], expected) => {
  expect(immersiveLayout(width, height, preferred, collapsed)).toMatchObject(expected)
})

async function withProject() {
  const mounted = await mountShell()
  await mounted.show("a")
  expect(mounted.shell.immersive.available()).toBe(false)
  SessionDocumentRegistry.recordSessionDocument("a", "latex", "p")
  mounted.shell.immersive.enter()
  return mounted
}

test("the dock follows the editor, which reserves room for it until another panel opens", async () => {
  const { shell } = await withProject()
  const { immersive } = shell
  const root = document.body.appendChild(document.createElement("div"))
  const element = root.appendChild(document.createElement("div"))
  onTestFinished(() => root.remove())
  root.style.cssText = "position:relative;width:1000px;height:800px"
  element.style.cssText = "position:absolute;left:200px;top:0;width:600px;height:700px"
  const inset = () => element.style.getPropertyValue("--qv-immersive-inset")
  immersive.setRoot(root)
  const unregisterOld = immersive.register({ module: "latex", id: "other", element: root })
  expect(immersive.style()).toMatchObject({ visibility: "hidden", "--qv-immersive-width": "360px" })

  immersive.register({ module: "latex", id: "p", element })
  unregisterOld()
  expect(immersive.style()).toMatchObject({ "--qv-immersive-left": "212px", "--qv-immersive-bottom": "112px" })
  immersive.resize(100)
  expect(inset()).toBe("264px")
  element.style.height = "300px"
  await expect.poll(inset).toBe("66px")

  shell.openPanel("files")
  await expect.poll(immersive.enabled).toBe(false)
  expect([inset(), element.hasAttribute("data-immersive-editor")]).toEqual(["", false])
})

test("immersive mode is restored with its conversation, but not for another account", async () => {
  const { shell, show, report } = await withProject()
  await show("b")
  expect(shell.immersive.enabled()).toBe(false)
  await show("a")
  expect(shell.immersive.enabled()).toBe(true)

  report({ ...ACCOUNT, userID: "u2" })
  expect([shell.immersive.enabled(), shell.immersive.available()]).toEqual([false, false])
  await show("b")
  await show("a")
  expect(shell.immersive.available()).toBe(true)
})
