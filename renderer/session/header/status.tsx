// The status button in the title bar, with the popover that it opens.

import { createSignal, type JSX, Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Popover } from "#renderer/kit/popup/popover.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { serverStatusTone, type StatusTone } from "#renderer/session/header/tone.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { useSync } from "#renderer/sync/sync.ts"

/**
 * The cards are a separate chunk, requested when a popover first opens, so the title bar doesn't
 * wait for them.
 */
const loadCards = () => import("#renderer/dialogs/status/cards.tsx")
/**
 * Derived from the import, so the `body` callbacks are checked against the module's real exports
 * without loading it.
 */
type StatusCards = Awaited<ReturnType<typeof loadCards>>

/**
 * Without a `scope` the directory variant is used. The two variants are separate components, so
 * the server one never calls `useSync` or `useServerSDK`.
 */
export function StatusPopover(props: { scope?: "server" | "directory" }) {
  const { visibility } = useSettings()
  return (
    <Show when={visibility.status()}>
      {props.scope === "server" ? <ServerStatusPopover /> : <DirectoryStatusPopover />}
    </Show>
  )
}

function DirectoryStatusPopover() {
  const { servers } = useGlobal()
  const sdk = useServerSDK()
  const sync = useSync()
  // Reads the stores on each call, so the dot follows changes. Health is undefined for a server
  // without an entry, which gives a neutral dot. Until both `mcp_ready` and `lsp_ready` are true,
  // single failures don't color it either.
  function tone() {
    const { mcp, lsp, mcp_ready, lsp_ready } = sync().data
    return serverStatusTone({
      serverHealth: servers.health[ServerConnection.key(sdk().server)]?.healthy,
      ready: mcp_ready && lsp_ready,
      mcp: Object.values(mcp).map(({ status }) => status),
      lsp: lsp.map(({ status }) => status)
    })
  }
  return <StatusPopoverView tone={tone()} body={(cards) => <cards.StatusPopoverBody />} />
}

/**
 * Knows no directory, so it reports ready with empty lists. The tone then depends on the server's
 * health alone.
 */
function ServerStatusPopover() {
  const { servers } = useGlobal()
  const server = useServer()
  const tone = () =>
    serverStatusTone({ serverHealth: servers.health[server.key()]?.healthy, ready: true, mcp: [], lsp: [] })
  return <StatusPopoverView tone={tone()} body={(cards) => <cards.StatusPopoverServerBody />} />
}

/**
 * Shared by both variants, which differ only in `tone` and `body`. `body` is called once the
 * module has loaded, so it may use its components directly.
 */
function StatusPopoverView(props: { tone: StatusTone; body: (cards: StatusCards) => JSX.Element }) {
  const { t } = useLanguage()
  const [isOpen, setOpen] = createSignal(false)
  const [cards, setCards] = createSignal<StatusCards>()
  const summary = () => t(`status.tone.${props.tone}`)

  // Opens first and loads second, so the placeholder is visible during the import. A failure
  // closes the popover again, since it would otherwise stay on the placeholder.
  async function toggle(open: boolean) {
    setOpen(open)
    // The loaded module is kept after closing, so a later opening shows the card at once.
    if (!open || cards()) return
    try {
      setCards(await loadCards())
    } catch (error) {
      // `cards` stays undefined after a failure, so the next opening calls `loadCards` again.
      console.error("Could not load the status card", error)
      showToast({ variant: "error", title: t("status.popover.loadFailed") })
      setOpen(false)
    }
  }

  // The tone reaches the user twice: as the color of the dot, and as words in the tooltip and the
  // `aria-description`. `keyed` hands `body` the module itself instead of an accessor.
  return (
    <Tooltip placement="bottom" value={`${t("status.popover.trigger")} · ${summary()}`}>
      <Popover
        class="status-popover"
        placement="bottom-end"
        open={isOpen()}
        onOpenChange={toggle}
        triggerAs={IconButton}
        triggerProps={{
          variant: "ghost-muted",
          icon: "status",
          "data-slot": "status-trigger",
          "aria-label": t("status.popover.trigger"),
          "aria-description": summary()
        }}
        trigger={<span data-slot="status-dot" data-tone={props.tone} />}
      >
        <Show when={cards()} keyed fallback={<div data-slot="status-placeholder" aria-busy="true" />}>
          {(loaded) => props.body(loaded)}
        </Show>
      </Popover>
    </Tooltip>
  )
}
