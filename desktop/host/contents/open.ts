// Creates a page in a window, and connects everything that watches it.

import { switches } from "#desktop/host/app/program.ts"
import { browser } from "#desktop/host/browser/browser.ts"
import { Bridge } from "#desktop/host/contents/bridge.ts"
import { answerDialogs, type DialogPreferences } from "#desktop/host/contents/dialogs.ts"
import { Health } from "#desktop/host/contents/health.ts"
import type { IpcMain } from "#desktop/host/contents/ipc.ts"
import { initialAddressPrefix, Navigation } from "#desktop/host/contents/navigation.ts"
import { type Owner, Page } from "#desktop/host/contents/page.ts"
import { Pauses } from "#desktop/host/contents/pauses.ts"
import { Requests } from "#desktop/host/contents/requests.ts"
import { setPermissionsOnNavigation, type Viewer, watchUser } from "#desktop/host/contents/user.ts"
import { logFailure } from "#desktop/host/failure.ts"
import type { Session } from "#desktop/host/session/session.ts"
import type { Frame } from "#desktop/host/window/frame.ts"
import { nativeTheme } from "#desktop/host/window/theme.ts"

export type Preferences = Pick<
  Electron.WebPreferences,
  "preload" | "partition" | "additionalArguments" | "zoomFactor"
> &
  DialogPreferences & {
    session?: Session
  }
/**
 * `popup` takes the place of an address in the frame's "add" call, and `openerId` is what the new
 * target is recognised by.
 */
export type Popup = { popup: number; openerId: string }
export type OpenedPage = Awaited<ReturnType<typeof openPage>>

type Contents = Owner & {
  session: Session
  preferences: Preferences
  ipc: IpcMain
  mainFrame: object
  getUserAgent(): string
}
/**
 * `setsLanguage` is left out because `openPage` derives it from whether there is a preload script.
 */
type Hooks = Omit<Viewer, "setsLanguage"> & { onCrash(details: Electron.RenderProcessGoneDetails): void }

/**
 * The order matters: the frame adds the page, its target is claimed, the watchers subscribe, and
 * only then are the browser's events enabled. If one of the commands fails, the promise rejects
 * and the page is not added to the session.
 */
export async function openPage(contents: Contents, frame: Frame, popup: Popup | undefined, hooks: Hooks) {
  const { id, session } = contents
  const { preload, additionalArguments } = contents.preferences
  // The id tells this page apart from others that are opening at the same time: with id 7, the
  // claim below waits for `about:blank#page-7`. A popup has no such address, so it is matched by
  // its opener instead.
  const address = initialAddressPrefix + id
  await frame.call("add", id, session.partition, popup ?? { address })
  const target = await browser.claim(({ url, openerId }) => (popup ? openerId === popup.openerId : url === address))

  // `Page`, `Navigation`, `Pauses` and `Requests` subscribe to the channel in their constructors.
  // They must exist before the `enable` commands below, or the first events would find no
  // listener.
  const page = new Page(contents, frame, target)
  const { channel } = page
  const navigation = new Navigation(page)
  const health = new Health(page, hooks.onCrash)
  const pauses = new Pauses(page)
  const bridge = new Bridge(page, contents)
  // Only for the program's own pages, because requests under another host name would send other cookies.
  const usesLanes =
    preload !== undefined && (switches.get("ignore-connections-limit") ?? "").split(",").includes("127.0.0.1")
  const requests = new Requests(page, navigation, session.webRequest, usesLanes)
  setPermissionsOnNavigation(page, session)
  answerDialogs(page, contents.preferences)
  followTheme(page)

  const userAgent = contents.getUserAgent()
  // A condition that doesn't hold leaves a plain value such as `false` in the list, which
  // `Promise.all` treats as already fulfilled.
  await Promise.all([
    channel.send("Page.enable"),
    channel.send("Runtime.enable"),
    // Without buffers, because the browser would store every answer, and event streams never end. Posted data would be
    // attached to every event, which blocks the page; 0 would mean no limit, so the limit is 1.
    channel.send("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1 }),
    userAgent !== browser.userAgent && channel.send("Emulation.setUserAgentOverride", { userAgent }),
    frame.drawHidden(channel),
    requests.intercept(),
    watchUser(page, { ...hooks, setsLanguage: preload !== undefined }),
    preload && bridge.install(preload, additionalArguments),
    preload && pauses.enable(),
    popup && navigation.readPopupState()
  ])
  session.addPage(channel)
  return { page, navigation, requests, health, pauses, bridge }
}

function followTheme({ channel }: Page) {
  const applyTheme = () => {
    const value = nativeTheme.themeSource === "system" ? "" : nativeTheme.themeSource
    channel
      .send("Emulation.setEmulatedMedia", { features: [{ name: "prefers-color-scheme", value }] })
      .catch(logFailure("set a page's colour scheme"))
  }
  // A new page has no override yet, so "system" needs no command at first. Later updates send one
  // even for "system", to replace a theme that was set before.
  if (nativeTheme.themeSource !== "system") applyTheme()
  nativeTheme.on("updated", applyTheme)
  // `nativeTheme` is shared and outlives the page, so its listener would otherwise go on sending
  // to a channel that has ended.
  channel.on("ended", () => nativeTheme.off("updated", applyTheme))
}
