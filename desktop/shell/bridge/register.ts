// Registers the handlers for the pages' requests. Every request is checked here: its sender and its storage token.

import { type BrowserWindow, ipcMain, type IpcMainInvokeEvent } from "electron"
import { type Answer, type Arguments, type RequestName, REQUESTS, STORAGE_EXPIRED } from "#common/bridge/bridge.ts"
import type { DesktopFailure } from "#common/bridge/result.ts"
import type { Request } from "#common/bridge/row.ts"
import { isAccountRenderer } from "#desktop/shell/window/page/address.ts"

interface MainWindow {
  id: string
  window: BrowserWindow
}

export interface Caller extends MainWindow {
  /** Returns the folder of the account's stores, for scoped requests. Throws if the account has changed. */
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
    const { channel, scoped, returnsExpiry }: Request = REQUESTS[name]
    ipcMain.handle(channel, async (event, ...values: unknown[]) => {
      const owner = access.owner(event.sender)
      // The window was closed before the request arrived, so no response is needed.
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
      return returnsExpiry ? serve().catch(expiryResult) : serve().catch(expiryMark)
    })
  }
}

function expiryResult(error: unknown): DesktopFailure {
  if (isExpiry(error)) return { ok: false, code: "account-changed" }
  throw error
}

/**
 * Returns a value that the page's end of the bridge turns into an error. If it were thrown here, Electron would log
 * this normal event as an error.
 */
function expiryMark(error: unknown) {
  if (isExpiry(error)) return { isStorageExpired: true }
  throw error
}

const isExpiry = (error: unknown) => error instanceof Error && error.message === STORAGE_EXPIRED

function isOwnPage({ senderFrame }: IpcMainInvokeEvent, scoped: boolean) {
  // A page saves while it unloads, and its frame may be gone when the request arrives. The storage token is still
  // checked.
  if (!senderFrame) return scoped
  return !senderFrame.parent && isAccountRenderer(senderFrame.url)
}
