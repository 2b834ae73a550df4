// Starts the desktop app as a user would, and controls its pages through the debugging port.

import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { chromium, type Locator, type Page, type Request } from "playwright-core"
import { controlRelaunched, type Ending, launch, type Launched } from "#test/window/process.ts"
import { connect, type Transport } from "#test/window/transport.ts"
import { unoptimized } from "#test/window/unoptimized.ts"

export type AppWindow = Awaited<ReturnType<typeof openWindow>>

export type WindowOptions = {
  /** The folder whose package.json names the app. By default this project, as it was built. */
  app?: string
  /** A command that starts the app instead. The debugging port, the user data folder and the switches are appended. */
  command?: string[]
  /** Switches for the browser, such as "--host-resolver-rules=MAP a.test 127.0.0.1:8080". */
  switches?: string[]
  cwd?: string
  /** Merged over this process's environment. */
  env?: NodeJS.ProcessEnv
  /**
   * A home folder that is kept, for a second start. By default, a new one is created, and removed when the window
   * closes.
   */
  home?: string
  /** The user data folder. By default inside the home folder. */
  userData?: string
  /**
   * Leaves the pages their real focus and visibility. By default, each believes that it is visible and has the focus,
   * also in a minimized window.
   */
  hasRealFocus?: boolean
  /** Matches the address of the app's own page. */
  address?: RegExp
}

const root = join(import.meta.dirname, "..")
const appPages = /^(mq:\/\/renderer|http:\/\/localhost:6174)\//
const framePages = /^isolated-app:/
/** A warning of the terminal's package when the machine was too slow for a frame. */
const lateFrame = /^task queue exceeded allotted deadline/
/** Benchmarks start the app as users do. */
const testSwitches = process.env["VITEST"] ? [unoptimized] : []
/** Generous timeouts, which only end what hangs. */
const startLimitMs = 120_000
const stepLimitMs = 60_000

export async function openWindow(options: WindowOptions = {}) {
  return openStarted(await startApp(options), options)
}

/** Returns the window of the app after it has relaunched itself. Call this before the click that relaunches it. */
export async function openRelaunched(earlier: AppWindow): Promise<AppWindow> {
  const { home, userData } = earlier
  return openStarted({ ...(await controlRelaunched(earlier, userData)), home, userData }, {})
}

async function openStarted(
  app: Launched & { home: string; userData: string },
  { address = appPages, hasRealFocus }: Pick<WindowOptions, "address" | "hasRealFocus">
) {
  let transport: Transport | undefined
  let closing: Promise<Ending> | undefined
  /** Quits the app and returns how it ended. After a minute, the processes that remain are killed. */
  const close = () => {
    if (!closing) transport?.quit()
    return (closing ??= app.end(transport ? stepLimitMs : 0))
  }

  try {
    const endpoint = () => /DevTools listening on (ws:\S+)\s/.exec(app.output())?.[1]
    transport = await connect(await app.until("the debugging port", startLimitMs, endpoint), { hasRealFocus })
    const driver = await drive(app, transport, address)
    const { home, userData, pid, output, errorOutput, ended, signal } = app
    return {
      ...driver,
      home,
      userData,
      pid,
      output,
      errorOutput,
      ended,
      signal,
      close,
      [Symbol.asyncDispose]: async () => void (await close())
    }
  } catch (error) {
    await close()
    throw error
  }
}

/** Starts the app without waiting for a window, for starts that are expected to fail. */
export async function startApp(options: WindowOptions = {}) {
  const {
    app = root,
    cwd = root,
    switches = [],
    command = [process.execPath, join(root, "scripts/desktop/open.ts"), app]
  } = options
  const home = options.home ?? (await realpath(await mkdtemp(join(tmpdir(), "home-"))))
  const userData = options.userData ?? join(home, "user-data")
  await mkdir(home, { recursive: true })
  const folders = { CONFIG: ".config", DATA: ".local/share", STATE: ".local/state", CACHE: ".cache" }
  const env = {
    ...process.env,
    ...Object.fromEntries(Object.entries(folders).map(([kind, folder]) => [`XDG_${kind}_HOME`, join(home, folder)])),
    HOME: home,
    KESTRUNE_TEST_HOME: home,
    KESTRUNE_PROJECT_TRUST: "trust",
    DESKTOP_HOST: "chromium",
    DESKTOP_HOST_HEADLESS: "1",
    ...options.env
  }
  const added = ["--remote-debugging-port=0", `--user-data-dir=${userData}`, ...testSwitches, ...switches]
  const launched = launch([...command, ...added], { cwd, env })
  const end = async (graceMs: number) => {
    const ending = await launched.end(graceMs)
    if (!options.home) await rm(home, { recursive: true, force: true, maxRetries: 10 })
    return ending
  }
  return { ...launched, home, userData, end, [Symbol.asyncDispose]: async () => void (await end(0)) }
}

async function drive(app: Launched, transport: Transport, address: RegExp) {
  // With its default settings, Playwright would handle the downloads instead of the app.
  const [context] = (await chromium.connectOverCDP(transport, { noDefaults: true, isLocal: true })).contexts()
  if (!context) throw new Error("The browser has no context")
  context.setDefaultTimeout(stepLimitMs)
  const requests: Request[] = []
  const errors: Error[] = []
  const complaints: string[] = []
  context.on("request", (request) => framePages.test(request.url()) || requests.push(request))
  context.on("weberror", (thrown) => {
    errors.push(thrown.error())
    complaints.push(`page error: ${thrown.error().stack ?? thrown.error().message}`)
  })
  context.on("console", (message) => {
    const { url, lineNumber } = message.location()
    if (["error", "warning"].includes(message.type()) && !lateFrame.test(message.text()))
      complaints.push(`console ${message.type()}: ${message.text()} (${url}:${lineNumber})`)
  })
  context.on("requestfailed", (request) => {
    const reason = request.failure()?.errorText
    // The page has cancelled the request itself, or was left.
    if (reason !== "net::ERR_ABORTED") complaints.push(`request failed: ${request.method()} ${request.url()} ${reason}`)
  })

  const pageAt = (pattern: RegExp, index = 0, limitMs = stepLimitMs) =>
    app.until(`a page at ${pattern}`, limitMs, () => context.pages().filter((page) => pattern.test(page.url()))[index])
  const page = await pageAt(address, 0, startLimitMs)
  const frame = transport.onHost() ? await pageAt(framePages) : page
  const protocol = await context.newCDPSession(page)
  const find = (target: string | Locator) => (typeof target === "string" ? page.locator(target) : target)

  return {
    page,
    context,
    /**
     * The page around the app's pages, which draws message boxes, file dialogs and menus. On Electron, this is the
     * app's page.
     */
    frame,
    /** All requests of the pages, except perhaps the very first ones. Reload the page to see those. */
    requests,
    errors,
    /** Errors and warnings from the consoles of all pages, and requests that failed without a response. */
    complaints,
    /** Waits for a page whose address matches: a view, a popup or, with an index, another window. */
    pageAt,
    /**
     * Waits for the app's page in another window. Windows are counted from 0 in the order in which they were opened.
     */
    windowAt: (index: number): Promise<Page> => pageAt(address, index),
    evaluate: page.evaluate.bind(page),
    click: (target: string | Locator, options?: Parameters<Locator["click"]>[0]) => find(target).click(options),
    type: (text: string) => page.keyboard.type(text),
    press: (key: string) => page.keyboard.press(key),

    /** Types `letters` with an input method, and commits `text`. Without a text, the composition stays open. */
    async compose(letters: string, text?: string) {
      for (let length = 1; length <= letters.length; length++) {
        await protocol.send("Input.dispatchKeyEvent", {
          type: "rawKeyDown",
          key: "Process",
          windowsVirtualKeyCode: 229
        })
        await protocol.send("Input.imeSetComposition", {
          text: letters.slice(0, length),
          selectionStart: length,
          selectionEnd: length
        })
      }
      if (text !== undefined) await protocol.send("Input.insertText", { text })
    },

    /**
     * Returns a PNG of the whole window, with its views and dialogs. Playwright's own screenshot passes an area, after
     * which the browser restores the earlier size of the page: one that is taken while the window grows would keep the
     * page small.
     */
    async screenshot(path?: string) {
      const session = await context.newCDPSession(frame)
      const { data } = await session.send("Page.captureScreenshot", { format: "png" })
      await session.detach()
      const picture = Buffer.from(data, "base64")
      if (path) await writeFile(path, picture)
      return picture
    },

    /** Resizes the window so that its content has this size, in CSS pixels at 100% zoom. */
    async resize(width: number, height: number) {
      const session = await context.newCDPSession(frame)
      const { windowId } = await session.send("Browser.getWindowForTarget")
      const border = await frame.evaluate<[number, number]>("[outerWidth - innerWidth, outerHeight - innerHeight]")
      const bounds = { width: width + border[0], height: height + border[1] }
      await session.send("Browser.setWindowBounds", { windowId, bounds })
      await session.detach()
    },

    /** Waits until a selector or locator is visible, or a function returns a true value in the page. */
    async waitFor(target: string | Locator | (() => unknown)) {
      await (typeof target === "function" ? page.waitForFunction(target) : find(target).waitFor())
    }
  }
}
