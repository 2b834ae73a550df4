/*
 * Browser tests of the account menu and the billing history dialog, run against a mocked desktop
 * bridge. The helper that mounts a view builds the shell and the platform's cloud abilities from
 * the same bridge, then hands back the mocks and a way to announce another account. A test queues
 * the answers it needs on these mocks, acts through accessible roles and names, and reads the
 * result from the page. Requests without a queued answer are refused or stay pending, so the
 * failure and loading paths need no further setup. The expected names are the Chinese texts.
 */
import type { JSX, ParentProps } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { DesktopAccount, DesktopServices } from "#common/bridge/account.ts"
import type { CoinHistory } from "#common/cloud/coins.ts"
import { DialogProvider, useDialog } from "#renderer/kit/dialog/stack.tsx"
import { dismissToast, toasts } from "#renderer/kit/toast/toast.ts"
import { cloudAbilities } from "#renderer/platform/desktop/cloud.ts"
import { SessionBillingProvider } from "#renderer/session/derived/billing/billing.ts"
import { type ConversationActions, type ShellSidebar, ShellSidebarProvider } from "#renderer/state/shell-sidebar.ts"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { ShellAccount } from "#renderer/workbench/account/account-menu.tsx"
import BillingHistoryDialog from "#renderer/workbench/account/billing/billing-history-dialog.tsx"
import { AccountProvider } from "#renderer/workbench/account/provider.tsx"
import type { WorkbenchBridge } from "#renderer/workbench/shell/bridge.ts"
import { ShellProvider } from "#renderer/workbench/shell/shell-context.ts"
import "#renderer/style.css"

/**
 * Ends without yielding, so a reader of the session's remaining pages finishes at once.
 */
async function* noPages() {}

const lin: DesktopAccount = { userID: "7", backend: "https://b.test", account: "lin@b.test", name: "林知远" }
const refused = { ok: false, code: "unavailable" } as const
/**
 * Names must match exactly: "登录" is also part of "退出登录", and a substring match would accept both.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true })
/**
 * Returns a function and not the texts, so that expect.poll can read the page again on each try; a
 * second call, texts("listitem")(), reads it once. A billing row is represented by its title, the
 * b element, and a menu item, which has none, by its whole text.
 */
const texts = (role: "menuitem" | "listitem") => () =>
  page
    .getByRole(role)
    .elements()
    .map((element) => (element.querySelector("b") ?? element).textContent)

/**
 * Builds a successful answer with one booking per source. The bookings share id, time and amount,
 * so a test can tell the rows apart only by their source.
 */
function history(...sources: string[]) {
  const booking = { id: "1", ledger: "account", action: "", description: "", change: "-1" } as const
  const items = sources.map((source) => ({ ...booking, source, createdAt: "2026-03-02T09:30:00Z" }))
  // One source is marked as unread, which makes the dialog warn that the list may be incomplete.
  const value: CoinHistory = { page: 1, sources: { account: true, orrinford: false }, items }
  return { ok: true, value } as const
}

/**
 * Mounts the view signed in as lin unless another account or null is given. The returned mocks are
 * the very functions the bridge calls, so answers queued after mounting still take effect.
 */
async function open(view: () => JSX.Element, services: DesktopServices, account: DesktopAccount | null = lin) {
  const listeners = new Set<(account: DesktopAccount) => void>()
  // login and sessionBilling never settle, which holds their callers in the waiting state. The
  // other three answer with a refusal until a test queues something else.
  const calls = {
    login: vi.fn(() => new Promise(() => {})),
    logout: vi.fn(async () => refused),
    usage: vi.fn(async () => refused),
    billingHistory: vi.fn<WorkbenchBridge["billingHistory"]>(async () => refused),
    sessionBilling: vi.fn<WorkbenchBridge["sessionBilling"]>(() => new Promise(() => {}))
  }
  // The cast hides that this is only part of the bridge. Code under test that starts to use
  // another method needs it added here, since the compiler won't report it.
  const bridge = {
    ...calls,
    info: async () => ({ environment: "test", account }),
    // Adds the listener and returns the function that removes it again.
    subscribeAccount: (listener: () => void) => (listeners.add(listener), () => listeners.delete(listener)),
    entryStage: async () => {},
    hide: async () => {},
    connection: {}
  } as unknown as WorkbenchBridge
  // AccountProvider reads the shell's state, so it has to stand inside ShellProvider.
  const wrapper = (props: ParentProps) => (
    <DialogProvider>
      <ShellProvider bridge={bridge}>
        <AccountProvider>{props.children}</AccountProvider>
      </ShellProvider>
    </DialogProvider>
  )
  await mount(view, { wrapper, platform: createTestPlatform(cloudAbilities(bridge, services)) })
  return { ...calls, announce: (next: DesktopAccount) => listeners.forEach((listener) => listener(next)) }
}

function BillingButton() {
  const dialog = useDialog()
  return <button onClick={() => dialog.show(() => <BillingHistoryDialog />)}>明细</button>
}

test("with local services the account menu has only a sign-out, requests no balance, and reports a failed sign-out", async () => {
  // Toasts are kept by their module and not by the mounted view, so they would otherwise still be
  // there in the next test.
  onTestFinished(() => toasts().forEach(({ id }) => dismissToast(id)))
  const { usage } = await open(ShellAccount, { local: true, gateway: false })
  await button("林知远").click()
  await expect.poll(texts("menuitem")).toEqual(["退出登录"])
  // The menu item needs no name here because the line before has shown that there is only one.
  await page.getByRole("menu", { name: "账户" }).getByRole("menuitem").click()
  await expect.poll(() => toasts().map(({ options }) => options().title)).toEqual(["无法退出登录，请再试一次。"])
  // Checked last, so that a request made on mounting, on opening the menu or on signing out would
  // have been counted.
  expect(usage).not.toHaveBeenCalled()
})

test("settings and feedback appear in the menu only if they are available", async () => {
  vi.stubEnv("VITE_FEEDBACK_CODE", "/favicon.svg")
  onTestFinished(() => void vi.unstubAllEnvs())
  const openSettings = vi.fn()
  // Only the settings tool is offered; for other ids the answer is undefined.
  const actions = (): ConversationActions => ({ hostTool: (id) => (id === "settings.open" ? openSettings : undefined) })
  const View = () => (
    <ShellSidebarProvider value={{ actions } as ShellSidebar}>
      <ShellAccount />
    </ShellSidebarProvider>
  )
  const { usage } = await open(View, { local: false, gateway: false })
  await button("林知远").click()
  await expect.poll(texts("menuitem")).toEqual(["设置", "反馈问题", "退出登录"])
  // Comparing the whole call list also fixes the number of requests at two, and shows that only
  // userID and backend are passed on, without the account's address or name.
  expect(usage.mock.calls).toEqual(Array(2).fill([{ userID: "7", backend: "https://b.test" }]))
  await page.getByRole("menuitem", { name: "设置" }).click()
  await expect.poll(() => openSettings).toHaveBeenCalledOnce()

  await button("林知远").click()
  await page.getByRole("menuitem", { name: "反馈问题" }).click()
  await expect.element(page.getByRole("dialog").getByRole("img")).toHaveAttribute("src", "/favicon.svg")
  await userEvent.keyboard("{Escape}")
  await expect.element(button("林知远")).toHaveFocus()
})

test("while signed out, the button starts the sign-in instead of opening the menu", async () => {
  // null must be given explicitly, because an omitted account falls back to lin.
  const { login } = await open(ShellAccount, { local: true, gateway: false }, null)
  await button("登录").click()
  expect(login).toHaveBeenCalledOnce()
  expect(page.getByRole("menu").query()).toBeNull()
})

test("a failed reload keeps the transactions, and those of another account are never shown", async () => {
  // No session billing is provided around the button, so the dialog starts with the account's
  // transactions and has no scope switch.
  const { billingHistory, announce } = await open(BillingButton, { local: false, gateway: true })
  billingHistory.mockResolvedValueOnce(history("Lambrek", "Quorvel智能"))
  await button("明细").click()
  await expect.poll(texts("listitem")).toEqual(["Lambrek", "Quorvel智能"])
  await expect.element(page.getByText("有些记录没有读到，列表可能不完整。")).toBeVisible()
  expect(button("这个对话").query()).toBeNull()

  // Narrows the list to one group, so that the failed reload must preserve the chosen filter as
  // well as the rows.
  await button("Quorvel").click()
  // The only queued answer is used up, so this request gets the default refusal.
  await button("刷新").click()
  await expect.element(page.getByRole("alert")).toBeVisible()
  expect(texts("listitem")()).toEqual(["Quorvel智能"])

  const late = Promise.withResolvers<ReturnType<typeof history>>()
  // The first of these answers goes to the refresh below and stays pending; the second goes to the
  // request that the account change starts.
  billingHistory.mockReturnValueOnce(late.promise).mockResolvedValueOnce(history("新账户"))
  await button("刷新").click()
  announce({ ...lin, userID: "8" })
  // Read without polling: the old rows must be gone as soon as the account changes, not only when
  // the new answer arrives.
  expect(texts("listitem")()).toEqual([])
  await expect.poll(texts("listitem")).toEqual(["新账户"])
  late.resolve(history("旧账户"))
  // Shows all groups, and the awaited click gives the late answer time to be processed. Only then
  // does the unchanged list prove that the answer was dropped.
  await button("全部").click()
  expect(texts("listitem")()).toEqual(["新账户"])
})

test("the account's transactions load while those of the session are still loading", async () => {
  // With session billing provided and a gateway present, the dialog starts in the session scope,
  // whose request never settles here.
  const View = () => (
    <SessionBillingProvider sessionID="ses_1" messages={[]} parts={{}} readRestOfTurn={noPages}>
      <BillingButton />
    </SessionBillingProvider>
  )
  const { billingHistory } = await open(View, { local: false, gateway: true })
  billingHistory.mockResolvedValue(history("Lambrek"))
  await button("明细").click()
  await expect.element(page.getByText("正在读取明细…")).toBeVisible()
  await button("整个账户").click()
  await expect.poll(texts("listitem")).toEqual(["Lambrek"])
})

test("signing out asks first while the assistant is answering", async () => {
  const sidebar = { actions: (): ConversationActions => ({ isAnswering: () => true }) } as ShellSidebar
  const View = () => (
    <ShellSidebarProvider value={sidebar}>
      <ShellAccount />
    </ShellSidebarProvider>
  )
  const { logout } = await open(View, { local: true, gateway: false })
  // The confirmed sign-out is refused by the mock, so a toast may be left behind.
  onTestFinished(() => toasts().forEach(({ id }) => dismissToast(id)))
  await button("林知远").click()
  await page.getByRole("menuitem", { name: "退出登录" }).click()
  await expect.element(page.getByText("退出登录会中断助手正在写的回答。")).toBeVisible()
  expect(logout).not.toHaveBeenCalled()
  // The confirmation has the same label as the menu item but the role of a button, so the two
  // locators don't collide.
  await button("退出登录").click()
  await expect.poll(() => logout.mock.calls.length).toBe(1)
})
