// The knowledge panel beside the conversation.

import { createEffect, createMemo, For, Match, on, Show, Switch, untrack } from "solid-js"
import { LibraryFailure, LibraryLoading } from "#renderer/documents/library.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { SegmentedControl, SegmentedControlItem } from "#renderer/kit/control/segmented-control.tsx"
import { findControls } from "#renderer/kit/keyboard-focus.ts"
import type { KnowledgeBridge, MarketBridge } from "#renderer/knowledge/bridge.ts"
import { KnowledgeBrowse } from "#renderer/knowledge/browse/browse-view.tsx"
import type { CitedWork } from "#renderer/knowledge/cited-work.ts"
import { itemID } from "#renderer/knowledge/detail/item.ts"
import { KnowledgeDetail } from "#renderer/knowledge/detail/paper-detail.tsx"
import { createKnowledgePanel, KNOWLEDGE_MODES, type KnowledgeMode } from "#renderer/knowledge/knowledge-controller.ts"
import { KnowledgeMarketDetail } from "#renderer/knowledge/market/detail.tsx"
import { KnowledgeMarket } from "#renderer/knowledge/market/market-view.tsx"
import { KnowledgeScopeMenu } from "#renderer/knowledge/scope/scope-menu.tsx"
import type { KnowledgeScope } from "#renderer/knowledge/scope/scope.ts"
import { KnowledgeSearchView } from "#renderer/knowledge/search/search-view.tsx"
import { AddPapersFailure, createPaperImport } from "#renderer/knowledge/upload/add-papers.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { DesktopAbilities } from "#renderer/platform/platform.ts"
import "./knowledge-panel.css"

export interface KnowledgePanelProps {
  bridge: KnowledgeBridge
  /** Undefined without a market. */
  market: MarketBridge | undefined
  scope: KnowledgeScope
  /** Local services search for words only, and know just the name and the text of a work. */
  isLocal: boolean
  /** Whether the panel is visible. */
  active: boolean
  /** The source of an answer that the panel was opened for. */
  cited: CitedWork | undefined
  /** Opens the file picker. Undefined if papers can't be added from here. */
  choosePapers: DesktopAbilities["openAttachmentPickerDialog"] | undefined
  /** Opens the page with further knowledge bases. Undefined if there is none. */
  onDiscover: (() => void) | undefined
}

const MODE_TEXTS = {
  browse: "quorvel.knowledge.modeBrowse",
  market: "quorvel.market.title",
  search: "quorvel.knowledge.modeSearch"
} as const

export function KnowledgePanel(props: KnowledgePanelProps) {
  const { t } = useLanguage()
  const panel = untrack(() =>
    createKnowledgePanel({
      scope: props.scope,
      defaultName: () => t("quorvel.knowledge.source"),
      isLocal: () => props.isLocal,
      // Closing a cited work then leads back to its knowledge base.
      mode: props.cited ? "browse" : "search"
    })
  )
  const { state } = panel
  const papers = untrack(
    () =>
      props.choosePapers &&
      createPaperImport({
        bridge: props.bridge,
        choose: props.choosePapers,
        onAdded(isFirst) {
          if (isFirst && state.mode !== "browse") panel.setMode("browse")
          void props.scope.load()
        }
      })
  )
  const library = () => props.scope.state.library
  let body!: HTMLDivElement
  const isCovered = () => Boolean(panel.item() || panel.marketItem())
  const isHidden = (mode: KnowledgeMode) => isCovered() || state.mode !== mode

  // The agent may have added works while the panel was hidden.
  createEffect(
    on(
      () => props.active,
      (active) => active && void props.scope.load()
    )
  )
  // Uses a memo, so that reloading the library doesn't open the work again.
  const cited = createMemo(() => (library() ? props.cited : undefined))
  createEffect(on(cited, (work) => work && panel.openHit(work.hit, work)))

  return (
    <div data-component="knowledge-panel">
      <header>
        <SegmentedControl
          aria-label={t("quorvel.knowledge.title")}
          value={state.mode}
          onChange={(mode) => mode && panel.setMode(mode)}
          onClick={() => state.mode === "search" && panel.focusSearch()}
        >
          <For each={KNOWLEDGE_MODES.filter((mode) => mode !== "market" || props.market)}>
            {(mode) => <SegmentedControlItem value={mode}>{t(MODE_TEXTS[mode])}</SegmentedControlItem>}
          </For>
        </SegmentedControl>
        <Show when={library()}>
          <KnowledgeScopeMenu scope={props.scope} />
        </Show>
      </header>
      <ScopeFailure scope={props.scope} />
      <Show when={papers}>{(papers) => <AddPapersFailure papers={papers()} />}</Show>
      <Show
        when={library()}
        fallback={
          <Show when={props.scope.state.loading}>
            <LibraryLoading>{t("quorvel.knowledge.loading")}</LibraryLoading>
          </Show>
        }
      >
        <div ref={body} data-slot="body">
          <div data-slot="mode" hidden={isHidden("search")}>
            <KnowledgeSearchView
              bridge={props.bridge}
              scope={props.scope}
              isLocal={props.isLocal}
              papers={papers}
              active={activeID()}
              focusRequests={state.searchFocus}
              onOpen={(hit) => panel.openHit(hit)}
            />
          </div>
          <div data-slot="mode" hidden={isHidden("browse")}>
            <KnowledgeBrowse
              bridge={props.bridge}
              scope={props.scope}
              isLocal={props.isLocal}
              papers={papers}
              active={activeID()}
              onOpen={(doc, target) => panel.open({ kind: "doc", doc, target })}
              onSearchLibrary={panel.searchIn}
            />
          </div>
          <Show when={state.marketVisited && props.market}>
            {(market) => (
              <div data-slot="mode" hidden={isHidden("market")}>
                <KnowledgeMarket market={market()} active={panel.marketItem()?.id} onOpen={panel.openMarketItem} />
              </div>
            )}
          </Show>
          <Switch>
            <Match when={panel.item()} keyed>
              {(item) => (
                <KnowledgeDetail
                  bridge={props.bridge}
                  item={item}
                  onClose={closeDetail}
                  onRemoved={props.isLocal ? closeRemovedDocument : undefined}
                />
              )}
            </Match>
            <Match when={props.market && panel.marketItem()} keyed>
              {(item) => (
                <KnowledgeMarketDetail
                  market={props.market!}
                  item={item}
                  inScope={props.scope.chosen(item.id)}
                  inLibrary={props.scope.all().includes(item.id)}
                  onAddToScope={() => panel.addToScope(item.id)}
                  onClose={closeDetail}
                />
              )}
            </Match>
          </Switch>
        </div>
        <Show when={props.onDiscover}>
          {(discover) => (
            <footer>
              <Button variant="ghost" size="compact" icon="library" onClick={() => discover()()}>
                {t("quorvel.knowledge.discover")}
              </Button>
            </footer>
          )}
        </Show>
      </Show>
    </div>
  )

  function closeDetail() {
    panel.close()
    // What has opened a cited work is in the conversation, and may be gone.
    if (document.activeElement === document.body) findControls(body)[0]?.focus()
  }

  function closeRemovedDocument() {
    panel.close()
    // The row that opened the document disappears too, so the focus moves to a neighbour.
    const row = document.activeElement?.closest("li")
    const next = row?.nextElementSibling ?? row?.previousElementSibling
    const library = row
      ?.closest('[data-component="knowledge-browse"]')
      ?.querySelector<HTMLElement>("nav [aria-current]")
    const target = next?.querySelector("button") ?? library
    target?.focus()
    void props.scope.load()
  }

  function activeID() {
    const item = panel.item()
    return item && itemID(item)
  }
}

function ScopeFailure(props: { scope: KnowledgeScope }) {
  const { t } = useLanguage()
  const texts = {
    login: "quorvel.knowledge.login",
    "newer-data": "desktop.local.newerData",
    unavailable: "quorvel.knowledge.error",
    save: "quorvel.knowledge.saveFailed",
    lost: "quorvel.knowledge.scopeLost"
  } as const
  return (
    <Show when={props.scope.state.error}>
      {(error) => (
        <LibraryFailure
          action={
            <Show when={error() === "login" || error() === "unavailable"}>
              <Button size="compact" variant="ghost" onClick={() => void props.scope.load()}>
                {t("quorvel.knowledge.retry")}
              </Button>
            </Show>
          }
        >
          {t(texts[error()])}
        </LibraryFailure>
      )}
    </Show>
  )
}
