import { createEffect, createUniqueId, For, Match, on, Show, Switch } from "solid-js"
import type { KnowledgeHit } from "#common/cloud/knowledge.ts"
import { LibraryEmpty, LibraryFailure, LibraryLoading } from "#renderer/documents/library.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { TextInput } from "#renderer/kit/control/field/text-input.tsx"
import { Tag } from "#renderer/kit/display/chip.tsx"
import { Loader } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Select } from "#renderer/kit/menu/select.tsx"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { HighlightedText, WorkLine } from "#renderer/knowledge/paper/paper-text.tsx"
import type { KnowledgeScope } from "#renderer/knowledge/scope/scope.ts"
import { createKnowledgeSearch, type KnowledgeSearch } from "#renderer/knowledge/search/search-controller.ts"
import { AddPapersButton, type PaperImport } from "#renderer/knowledge/upload/add-papers.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./search-view.css"

interface KnowledgeSearchViewProps {
  bridge: KnowledgeBridge
  scope: KnowledgeScope
  /** The local search matches words, not meanings, and can't filter by year or type. */
  isLocal: boolean
  papers: PaperImport | undefined
  /** The id of the open hit. */
  active: string | undefined
  /** Each increase moves the focus into the search field. */
  focusRequests: number
  onOpen: (hit: KnowledgeHit) => void
}

export function KnowledgeSearchView(props: KnowledgeSearchViewProps) {
  const { t, plural } = useLanguage()
  // oxlint-disable-next-line solid/reactivity -- the panel never replaces these two
  const search = createKnowledgeSearch(props.bridge, props.scope)
  const { state } = search
  let field!: HTMLInputElement
  createEffect(
    on(
      () => props.focusRequests,
      () => field.focus(),
      { defer: true }
    )
  )

  function submit(event: SubmitEvent) {
    event.preventDefault()
    void search.run()
  }

  return (
    <div data-component="knowledge-search">
      <form role="search" onSubmit={submit}>
        <TextInput
          ref={field}
          appearance="large"
          type="search"
          data-main-field=""
          enterkeyhint="search"
          maxLength={1000}
          leadingIcon={<Icon name="search" />}
          aria-label={t("quorvel.knowledge.query")}
          placeholder={t("quorvel.knowledge.query")}
          value={state.query}
          showClearButton={state.query !== ""}
          onClearClick={() => search.setQuery("")}
          onInput={(event) => search.setQuery(event.currentTarget.value)}
        />
        <Button type="submit" size="small">
          {t("quorvel.knowledge.modeSearch")}
        </Button>
      </form>
      <Show when={!props.isLocal}>
        <Filters search={search} />
      </Show>
      <Failure search={search} of="search" />
      <Switch>
        <Match when={props.scope.collections().length === 0}>
          <LibraryEmpty
            icon="library"
            action={
              <Button size="small" onClick={() => void props.scope.automatic()}>
                {t("quorvel.knowledge.scopeAutoItem")}
              </Button>
            }
          >
            {t("quorvel.knowledge.emptyScope")}
          </LibraryEmpty>
        </Match>
        <Match when={props.papers && collectionForFirstPapers(props.scope)}>
          {(collection) => (
            <LibraryEmpty
              icon="library"
              action={<AddPapersButton papers={props.papers!} collection={collection().id} />}
            >
              {t("quorvel.knowledge.emptyLibrary")}
            </LibraryEmpty>
          )}
        </Match>
        <Match when={state.hits.length > 0}>
          <p data-slot="count" role="status">
            {plural("quorvel.knowledge.found", state.total)}
            <Show when={state.busy === "search"}>
              <Loader width={14} height={14} />
            </Show>
          </p>
          <Show when={state.message}>{(text) => <p data-slot="count">{text()}</p>}</Show>
          <ul data-component="knowledge-works" aria-busy={state.busy !== false}>
            <For each={state.hits}>
              {(hit) => <Hit hit={hit} active={hit.identifier === props.active} onOpen={() => props.onOpen(hit)} />}
            </For>
          </ul>
          <Failure search={search} of="more" />
          <Show when={search.hasMore() && state.error !== "more"}>
            <Button
              data-slot="more"
              size="small"
              variant="outline"
              disabled={state.busy !== false}
              onClick={() => void search.run(true)}
            >
              <Show when={state.busy === "more"}>
                <Loader />
              </Show>
              {t("quorvel.knowledge.more")}
            </Button>
          </Show>
        </Match>
        <Match when={state.busy}>
          <LibraryLoading>{t("quorvel.knowledge.searching")}</LibraryLoading>
        </Match>
        <Match when={state.searched}>
          <LibraryEmpty icon="search">
            {state.message || t(props.isLocal ? "quorvel.knowledge.noWords" : "quorvel.knowledge.noHits")}
          </LibraryEmpty>
        </Match>
        <Match when={!state.error}>
          <LibraryEmpty icon="search">
            {t(props.isLocal ? "quorvel.knowledge.searchWords" : "quorvel.knowledge.searchHint")}
          </LibraryEmpty>
        </Match>
      </Switch>
    </div>
  )
}

/** Returns the knowledge base for the first papers if no knowledge base contains any. */
const collectionForFirstPapers = ({ state }: KnowledgeScope) =>
  state.library?.knowledge.every(({ documents }) => documents === 0)
    ? state.library.knowledge.find(({ kind }) => kind === "mine")
    : undefined

function Failure(props: { search: KnowledgeSearch; of: "search" | "more" }) {
  const { t } = useLanguage()
  const retry = () => void props.search.run(props.of === "more")
  return (
    <Show when={props.search.state.error === props.of}>
      <LibraryFailure
        action={
          <Button size="compact" variant="ghost" onClick={retry}>
            {t("quorvel.knowledge.retry")}
          </Button>
        }
      >
        {t("quorvel.knowledge.searchFailed")}
      </LibraryFailure>
    </Show>
  )
}

const YEARS = [0, 1, 3, 5, 10]
/** The names that the service uses. */
const TYPES = ["", "书", "政策"] as const
const TYPE_TEXTS = { "": "allTypes", 书: "books", 政策: "policies" } as const

function Filters(props: { search: KnowledgeSearch }) {
  const { t, plural } = useLanguage()
  const state = () => props.search.state
  const yearsText = (years: number) =>
    years === 0 ? t("quorvel.knowledge.allYears") : plural("quorvel.knowledge.recentYears", years)
  return (
    <div data-slot="filters">
      <Select
        aria-label={t("quorvel.knowledge.years")}
        options={YEARS}
        current={state().years}
        label={yearsText}
        onSelect={(years) => props.search.filter({ years })}
      />
      <Select
        aria-label={t("quorvel.knowledge.types")}
        options={TYPES}
        current={TYPES.find((type) => type === state().type)}
        label={(type) => t(`quorvel.knowledge.${TYPE_TEXTS[type]}`)}
        onSelect={(type) => props.search.filter({ type })}
      />
    </div>
  )
}

function Hit(props: { hit: KnowledgeHit; active: boolean; onOpen: () => void }) {
  const { t } = useLanguage()
  const id = createUniqueId()
  return (
    <li aria-current={props.active || undefined}>
      <button type="button" aria-describedby={id} onClick={() => props.onOpen()}>
        <HighlightedText text={props.hit.marked || props.hit.title} />
      </button>
      <div id={id}>
        <WorkLine work={props.hit} />
        <For each={props.hit.snippets}>
          {({ text, page }) => (
            <p data-slot="snippet">
              <Show when={page}>{(number) => <small>{t("pdf.page", { number: number() })}</small>}</Show>
              <HighlightedText text={text} />
            </p>
          )}
        </For>
        <For each={props.hit.types}>{(type) => <Tag>{type}</Tag>}</For>
      </div>
    </li>
  )
}
