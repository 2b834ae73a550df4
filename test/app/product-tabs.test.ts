import { readFileSync } from "node:fs"
import { setTimeout as sleep } from "node:timers/promises"
import { afterAll, expect, test } from "vitest"
import { ask } from "#test/app/shell/bridge.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { openSite } from "#test/cloud/product-site.ts"
import { sessionCookies } from "#test/cloud/sign-in.ts"
import { serveWriting } from "#test/cloud/writing.ts"
import { type Desk, openDesk } from "#test/desk.ts"
import { shareDesk } from "#test/shared.ts"
import { untilReloaded } from "#test/sign-in.ts"

const cloud = await openCloud()
const site = await openSite()
afterAll(() => Promise.all([cloud[Symbol.asyncDispose](), site[Symbol.asyncDispose]()]))
const writing = serveWriting(cloud)

const sharedDesk = shareDesk({ cloud, env: site.env })

function productsOn(desk: Desk) {
  site.requests.length = 0
  return {
    /** Whether a view covers the app's own page. */
    isShown: () =>
      desk.app.frame.evaluate<boolean>(
        `[...document.querySelectorAll("controlledframe")].some(({ style }) => style.visibility === "visible" && style.left)`
      ),
    /** The texts that the writing product was asked to save. */
    saved: () => site.requests.flatMap(({ path }) => /^\/save\?text=(.*)/.exec(decodeURIComponent(path))?.[1] ?? []),

    /** Opens a new document in a tab, as a click on its card in the conversation does. */
    async openDocument(title: string) {
      // Tabs belong to a conversation, so wait until it is loaded.
      await desk.editor.waitFor()
      const document = writing.addDocument(title)
      const detail = { module: "writing", id: document.id }
      await desk.page.evaluate(
        `dispatchEvent(new CustomEvent("quorvel:open-project", { detail: ${JSON.stringify(detail)} }))`
      )
      const page = await desk.app.pageAt(new RegExp(`doc=${document.id}`))
      await page.locator("[data-qv-lambrek] article").waitFor()
      const slot = desk.page.locator("[data-workspace-content]:not([hidden])")
      const id = (await slot.getAttribute("data-workspace-content")) ?? ""
      return {
        page,
        document,
        async type(text: string) {
          await page.evaluate(`text.textContent = "${text}"; text.dispatchEvent(new Event("input"))`)
          await desk.page.locator(`[data-workspace-tab="${id}"]`).getByTitle("未保存").waitFor()
        },
        close: (discard: boolean) => ask(desk.page, "quorvel.workspaceTabs.close", id, discard)
      }
    }
  }
}

test("an instruction for selected text in a document is sent to the agent once, with exactly that text", async () => {
  const desk = await sharedDesk()
  const products = productsOn(desk)
  const { page, document } = await products.openDocument("引言")
  const selection = { block_id: "b", block_text: "a😀b", text: "😀", char_start: 1 }
  const instruct = async (char_end: number) => {
    await page.evaluate((selection) => Reflect.apply(Reflect.get(globalThis, "select"), undefined, [selection]), {
      ...selection,
      char_end
    })
    // A view gets the keyboard focus only from a click.
    await page.getByLabel("指令").click()
    await page.getByLabel("指令").fill("翻译")
    await page.getByLabel("指令").press("Enter")
  }
  await instruct(3)
  expect(await page.getByRole("alert").textContent()).toBe("无法把选中的内容发到对话，请重试。")
  expect(desk.model.requests).toEqual([])

  desk.model.say("笑脸")
  await instruct(2)
  await expect.poll(() => page.locator(".lambrek-selection-toolbar").count()).toBe(0)
  await desk.page.getByText("笑脸").waitFor()
  // The draft has become a session, and its document is still open.
  expect(await products.isShown()).toBe(true)
  expect(desk.model.requests).toHaveLength(1)
  expect(JSON.stringify(desk.model.requests[0]?.body)).toContain(document.id)
  const [session] = (await desk.client.session.list()).data
  const messages = (await desk.client.session.messages({ sessionID: session!.id })).data
  const files = messages.flatMap(({ parts }) => parts.flatMap((part) => (part.type === "file" ? [part.filename] : [])))
  expect(files).toEqual(["lambrek-selection.txt"])
})

test("if a document can't be saved when the app quits, its text is stored, and the next start says where", async () => {
  const desk = await sharedDesk()
  const { openDocument } = productsOn(desk)
  const document = await openDocument("引言")
  await document.type("城市热岛效应")
  await document.page.evaluate("saving.stop()")
  await desk.restart()

  const notice = desk.app.frame.getByRole("alertdialog")
  expect(await notice.getByRole("heading").textContent()).toContain("引言")
  const path = /\/\S+\.txt/.exec((await notice.textContent()) ?? "")?.[0] ?? ""
  expect(readFileSync(path, "utf8")).toBe("引言\n城市热岛效应")
  await notice.getByRole("button").click()
  await desk.restart()
  await desk.editor.waitFor()
  expect(await desk.app.frame.getByRole("alertdialog").count()).toBe(0)
})

test("a document is saved before its tab closes or the app quits, and a page that can't save delays neither", async () => {
  const desk = await sharedDesk()
  const { openDocument, saved, isShown } = productsOn(desk)

  const refusing = await openDocument("方法")
  await refusing.type("样地")
  await refusing.page.evaluate(`saving.answer = "yes"`)
  expect([await refusing.close(false), saved()]).toEqual([false, ["样地"]])
  await refusing.page.evaluate("saving.stop()")
  const asked = performance.now()
  expect(await refusing.close(false)).toBe(false)
  // The time limit for a page that hangs is twice as long.
  expect(performance.now() - asked).toBeLessThan(5000)

  await refusing.page.evaluate(`saving.stop = qvWorkspace.onSave(() => new Promise(() => {}))`)
  const waiting = refusing.close(false)
  await sleep(200)
  const protocol = await refusing.page.context().newCDPSession(refusing.page)
  // The page crashes before it can answer.
  void Promise.allSettled([protocol.send("Page.crash")])
  expect(await waiting).toBe(false)
  expect(await refusing.close(false)).toBe(false)
  const refresh = desk.page.getByRole("button", { name: "刷新" })
  await refresh.click()
  await refresh.waitFor({ state: "detached" })
  expect(await refusing.close(true)).toBe(true)

  const saving = await openDocument("引言")
  await saving.type("城市热岛")
  await desk.app.click(saving.page.locator("article"), { button: "right" })
  await desk.app.frame.getByRole("menuitem", { name: "粘贴", exact: true }).waitFor()
  await desk.app.frame.keyboard.press("Escape")
  await saving.page.evaluate("saving.ms = 500")
  const closing = saving.close(false)
  await sleep(200)
  // The user continues typing while the page saves.
  await saving.type("城市热岛效应")
  expect([await closing, saved()]).toEqual([true, ["样地", "城市热岛", "城市热岛效应"]])
  await expect.poll(() => saving.page.isClosed()).toBe(true)

  const hanging = await openDocument("致谢")
  await hanging.page.evaluate("void setTimeout(() => { for (;;); })")
  expect([await hanging.close(false), await hanging.close(true)]).toEqual([false, true])

  const leaving = await openDocument("附录")
  await leaving.page.close()
  await refresh.click()
  await expect.poll(isShown).toBe(true)
  const again = await desk.app.pageAt(new RegExp(leaving.document.id))
  const tabs = desk.page.getByRole("tab")
  const count = await tabs.count()
  await again.evaluate(`for (let number = 0; number < 60; number++) qvWorkspace.open("t" + number)`)
  await desk.app.pageAt(/doc=t0/)
  expect(await tabs.count()).toBe(count + 1)

  const last = await openDocument("结论")
  await last.type("蒸散")
  await desk.app.close()
  expect(saved().at(-1)).toBe("蒸散")
})

test("a document is saved before another user takes over and before its window closes", async () => {
  await using desk = await openDesk({ cloud, env: site.env })
  const products = productsOn(desk)
  const { saved } = products
  await desk.client.session.create({ title: "林的对话" })
  const first = await products.openDocument("引言")
  await first.type("林的文字")
  await ask(desk.page, "quorvel.show", { id: "chat" }, { x: 700, y: 100, width: 400, height: 400 })
  const chat = await desk.app.pageAt(new RegExp(`^${site.urls.chat}`))
  await untilReloaded(desk.app, async () => {
    for (const { name, value } of sessionCookies(cloud.session({ userID: "user-2", secondsLeft: 7200 })))
      await first.page.evaluate(`document.cookie = "${name}=${value}; Path=/; Secure; SameSite=Lax"`)
  })
  expect(saved()).toEqual(["林的文字"])
  await expect.poll(() => [first.page.isClosed(), chat.isClosed()]).toEqual([true, true])
  await desk.reconnect()
  expect((await desk.client.session.list()).data).toEqual([])

  const second = await products.openDocument("方法")
  await second.type("周的文字")
  await second.page.evaluate("saving.ms = 1000")
  await ask(desk.page, "runDesktopMenuAction", "window.new")
  await desk.page.evaluate(() => void Reflect.get(globalThis, "api").runDesktopMenuAction("window.close"))
  await expect.poll(() => second.page.isClosed()).toBe(true)
  expect(saved()).toEqual(["林的文字", "周的文字"])
})
