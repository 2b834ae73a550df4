// The knowledge bases one beside the other, and what lies in the chosen one.

import { createEffect, For, on, Show, untrack } from "solid-js"
import type { KnowledgeCollection, KnowledgeDocument } from "#common/cloud/knowledge.ts"
import { LibraryEmpty } from "#renderer/documents/library.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { Checkbox } from "#renderer/kit/control/checkbox.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { createKnowledgeBrowser, FILES, type KnowledgeBrowser } from "#renderer/knowledge/browse/browse-controller.ts"
import { KnowledgeFiles } from "#renderer/knowledge/browse/browse-files.tsx"
import { ShelfView } from "#renderer/knowledge/browse/shelf-view.tsx"
import type { KnowledgeDocumentTarget } from "#renderer/knowledge/detail/item.ts"
import { WorkLine } from "#renderer/knowledge/paper/line.tsx"
import { DocumentState } from "#renderer/knowledge/paper/paper-state.tsx"
import type { KnowledgeScope } from "#renderer/knowledge/scope/scope.ts"
import { AddPapersButton } from "#renderer/knowledge/upload/add-button.tsx"
import type { AddPapers } from "#renderer/knowledge/upload/add.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./browse-view.css"

interface KnowledgeBrowseProps {
  bridge: KnowledgeBridge
  scope: KnowledgeScope
  isLocal: boolean
  papers: AddPapers | undefined
  /** The document that is open. */
  active: string | undefined
  onOpen: (document: KnowledgeDocument, target: KnowledgeDocumentTarget) => void
  onSearchLibrary: (collection: string) => void
}

interface Browsed extends KnowledgeBrowseProps {
  browser: KnowledgeBrowser
}

export function KnowledgeBrowse(props: KnowledgeBrowseProps) {
  const browser = untrack(() => createKnowledgeBrowser(props.bridge, props.scope))
  // Whoever reads the library again expects new documents too.
  createEffect(
    on(
      () => props.scope.state.library,
      () => void browser.shelf.load(),
      { defer: true }
    )
  )
  return (
    <div data-component="knowledge-browse">
      <Rail {...props} browser={browser} />
      <div data-slot="listing">
        <Show when={browser.selected()}>
          {(collection) => (
            <>
              <Head {...props} browser={browser} collection={collection()} />
              <Show
                when={browser.listed()}
                fallback={<PublicCollection collection={collection()} onSearch={props.onSearchLibrary} />}
              >
                <Listing {...props} browser={browser} />
              </Show>
            </>
          )}
        </Show>
        <Show when={browser.library() === FILES}>
          <KnowledgeFiles bridge={props.bridge} scope={props.scope} isLocal={props.isLocal} />
        </Show>
      </div>
    </div>
  )
}

function Rail(props: Browsed) {
  const { t, plural } = useLanguage()
  const of = (kind: KnowledgeCollection["kind"]) =>
    props.browser.collections().filter((collection) => collection.kind === kind)
  const selection = () => props.scope.state.selection
  const inScope = (id: string) => !selection().auto && props.scope.chosen(id) && t("quorvel.knowledge.inScope")
  const chosenFiles = () =>
    selection().documents.length > 0 && plural("quorvel.knowledge.chipFiles", selection().documents.length)

  const Entry = (entry: { id: string; name: string; title?: string; mark: string | false }) => (
    <button
      type="button"
      title={entry.title || entry.name}
      aria-current={props.browser.library() === entry.id || undefined}
      aria-description={entry.mark || undefined}
      onClick={() => props.browser.select(entry.id)}
    >
      <span>{entry.name}</span>
      <Show when={entry.mark}>
        {(mark) => (
          <span data-slot="mark" title={mark()}>
            <Icon name="check" size="small" />
          </span>
        )}
      </Show>
    </button>
  )
  const Collections = (group: { kind: KnowledgeCollection["kind"] }) => (
    <For each={of(group.kind)}>
      {({ id, name, description }) => (
        <Entry id={id} name={name || t("quorvel.knowledge.source")} title={description} mark={inScope(id)} />
      )}
    </For>
  )

  return (
    <nav aria-label={t("quorvel.knowledge.modeBrowse")}>
      <h2>{t("quorvel.knowledge.mine")}</h2>
      <Show when={of("mine").length > 0} fallback={<p>{t("quorvel.knowledge.emptyMine")}</p>}>
        <Collections kind="mine" />
      </Show>
      <Entry id={FILES} name={t("quorvel.knowledge.files")} mark={chosenFiles()} />
      <Show when={of("public").length > 0}>
        <h2>{t("quorvel.knowledge.public")}</h2>
        <Collections kind="public" />
      </Show>
    </nav>
  )
}

function Head(props: Browsed & { collection: KnowledgeCollection }) {
  const { t } = useLanguage()
  const shelf = untrack(() => props.browser.shelf)
  return (
    <header>
      <Show when={shelf.folder()}>
        <ToolButton icon="back" label={t("quorvel.knowledge.parent")} onClick={shelf.leaveFolder} />
      </Show>
      <h3 title={props.collection.name}>
        {props.collection.name}
        <Show when={shelf.folder()}>{(folder) => <> / {folder().name}</>}</Show>
      </h3>
      <Show when={shelf.state.documents?.length ? props.papers : undefined}>
        {(papers) => <AddPapersButton papers={papers()} collection={props.collection.id} quiet />}
      </Show>
      <span title={props.scope.state.selection.auto ? t("quorvel.knowledge.scopeAutoNote") : undefined}>
        <Checkbox
          checked={props.scope.chosen(props.collection.id)}
          onChange={(isOn) => void props.scope.toggle("collections", props.collection.id, isOn)}
        >
          {t("quorvel.knowledge.inScope")}
        </Checkbox>
      </span>
    </header>
  )
}

function PublicCollection(props: { collection: KnowledgeCollection; onSearch: (id: string) => void }) {
  const { t } = useLanguage()
  return (
    <>
      <Show when={props.collection.description}>{(text) => <p data-slot="description">{text()}</p>}</Show>
      <LibraryEmpty
        icon="search"
        action={
          <Button size="small" icon="search" onClick={() => props.onSearch(props.collection.id)}>
            {t("quorvel.knowledge.searchHere")}
          </Button>
        }
      >
        {t("quorvel.knowledge.publicOnlySearch")}
      </LibraryEmpty>
    </>
  )
}

function Listing(props: Browsed) {
  const { t } = useLanguage()
  const shelf = untrack(() => props.browser.shelf)

  function open(document: KnowledgeDocument) {
    const { id = "", name = "" } = props.browser.selected() ?? {}
    const { folder, page } = shelf.state
    props.onOpen(document, { kb: id, folder: folder || undefined, page, library: name })
  }

  return (
    <ShelfView
      shelf={shelf}
      empty={t(props.papers ? "quorvel.knowledge.emptyLibrary" : "quorvel.knowledge.emptyFolder")}
      emptyAction={
        <Show when={props.papers}>
          {(papers) => <AddPapersButton papers={papers()} collection={props.browser.listed() ?? ""} />}
        </Show>
      }
    >
      {(document) => (
        <li aria-current={document.id === props.active || undefined}>
          <button type="button" onClick={() => open(document)}>
            {document.name}
          </button>
          <WorkLine work={document} />
          <Show when={document.description}>{(text) => <p data-slot="snippet">{text()}</p>}</Show>
          <DocumentState document={document} />
        </li>
      )}
    </ShelfView>
  )
}
