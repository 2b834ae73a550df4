// The one place where a page's request is let in: its sender is checked here, and its storage token.

import { type BrowserWindow, ipcMain, type IpcMainInvokeEvent } from "electron"
import { type Answer, type Arguments, type RequestName, REQUESTS, STORAGE_EXPIRED } from "#common/bridge.ts"
import type { DesktopFailure } from "#common/bridge/result.ts"
import type { Request } from "#common/bridge/row.ts"
import { isAccountRenderer } from "#desktop/shell/window/page/address.ts"

interface MainWindow {
  id: string
  window: BrowserWindow
}

export interface Caller extends MainWindow {
  /** For scoped requests: the folder of the account's stores. Throws once the account has changed. */
  folder: () => string
}

export type Handlers = {
  [Name in RequestName]: (caller: Caller, ...values: Arguments<Name>) => Answer<Name> | Promise<Answer<Name>>
}

interface Access {
  owner: (sender: IpcMainInvokeEvent["sender"]) => MainWindow | undefined
  requireContext: (token: unknown) => string
}

const REFUSALS: Partial<Record<RequestName, string>> = {
  getWindowId: "Window not found",
  setNativeTranslations: "Invalid native translation sender",
  openSessionWindow: "Invalid session window sender",
  consumeSessionRoute: "Invalid session window sender"
}

export function registerBridge(handlers: Handlers, access: Access) {
  for (const name of Object.keys(REQUESTS) as RequestName[]) {
    const { channel, scoped, tellsExpiry }: Request = REQUESTS[name]
    ipcMain.handle(channel, async (event, ...values: unknown[]) => {
      const owner = access.owner(event.sender)
      // The window was closed while the request was on its way; nobody waits for the answer.
      if (!owner && event.sender.isDestroyed()) return
      if (!owner || !isOwnPage(event, scoped)) throw new Error(REFUSALS[name] ?? "Invalid desktop sender")
      const token = scoped ? values.shift() : undefined
      const folder = () => access.requireContext(token)
      const serve = async (): Promise<unknown> => {
        if (scoped) folder()
        const answer = await Reflect.apply(handlers[name], undefined, [{ ...owner, folder }, ...values])
        if (scoped) folder()
        return answer
      }
      return tellsExpiry ? serve().catch(expiryResult) : serve().catch(expiryMark)
    })
  }
}

function expiryResult(error: unknown): DesktopFailure {
  if (isExpiry(error)) return { ok: false, code: "account-changed" }
  throw error
}

/** The page's end of the bridge rejects the call. Thrown here, this ordinary event would be printed as a fault. */
function expiryMark(error: unknown) {
  if (isExpiry(error)) return { isStorageExpired: true }
  throw error
}

const isExpiry = (error: unknown) => error instanceof Error && error.message === STORAGE_EXPIRED

function isOwnPage({ senderFrame }: IpcMainInvokeEvent, scoped: boolean) {
  // A page saves as it unloads, and its frame may be gone when the write arrives. Then its token speaks for it.
  if (!senderFrame) return scoped
  return !senderFrame.parent && isAccountRenderer(senderFrame.url)
}
