// The list of knowledge bases, and the content of the selected one.

import { createEffect, For, on, Show, untrack } from "solid-js"
import { FILE_LIMIT, type KnowledgeCollection, type KnowledgeDocument } from "#common/cloud/knowledge.ts"
import { LibraryEmpty } from "#renderer/documents/library.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { Checkbox } from "#renderer/kit/control/checkbox.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { scrollSideways } from "#renderer/kit/scroll/sideways.ts"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { createKnowledgeBrowser, FILES, type KnowledgeBrowser } from "#renderer/knowledge/browse/browse-controller.ts"
import { DocumentListView } from "#renderer/knowledge/browse/document-list-view.tsx"
import type { KnowledgeDocumentTarget } from "#renderer/knowledge/detail/item.ts"
import { DocumentState, WorkLine } from "#renderer/knowledge/paper/paper-text.tsx"
import { RemoveButton } from "#renderer/knowledge/paper/remove.tsx"
import type { KnowledgeScope } from "#renderer/knowledge/scope/scope.ts"
import { AddPapersButton, type PaperImport } from "#renderer/knowledge/upload/add-papers.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./browse-view.css"

interface KnowledgeBrowseProps {
  bridge: KnowledgeBridge
  scope: KnowledgeScope
  isLocal: boolean
  papers: PaperImport | undefined
  /** The id of the open document. */
  active: string | undefined
  onOpen: (document: KnowledgeDocument, target: KnowledgeDocumentTarget) => void
  onSearchLibrary: (collection: string) => void
}

interface BrowserProps extends KnowledgeBrowseProps {
  browser: KnowledgeBrowser
}

export function KnowledgeBrowse(props: KnowledgeBrowseProps) {
  const browser = untrack(() => createKnowledgeBrowser(props.bridge, props.scope))
  // When the library is reloaded, new documents must appear in the list too.
  createEffect(
    on(
      () => props.scope.state.library,
      () => void browser.documentList.load(),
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
                when={browser.listedID()}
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

function Rail(props: BrowserProps) {
  const { t, plural } = useLanguage()
  const collectionsOf = (kind: KnowledgeCollection["kind"]) =>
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
    <For each={collectionsOf(group.kind)}>
      {({ id, name, description }) => (
        <Entry id={id} name={name || t("quorvel.knowledge.source")} title={description} mark={inScope(id)} />
      )}
    </For>
  )

  return (
    <nav aria-label={t("quorvel.knowledge.modeBrowse")} onWheel={scrollSideways}>
      <h2>{t("quorvel.knowledge.mine")}</h2>
      <Show when={collectionsOf("mine").length > 0} fallback={<p>{t("quorvel.knowledge.emptyMine")}</p>}>
        <Collections kind="mine" />
      </Show>
      <Entry id={FILES} name={t("quorvel.knowledge.files")} mark={chosenFiles()} />
      <Show when={collectionsOf("public").length > 0}>
        <h2>{t("quorvel.knowledge.public")}</h2>
        <Collections kind="public" />
      </Show>
    </nav>
  )
}

function Head(props: BrowserProps & { collection: KnowledgeCollection }) {
  const { t } = useLanguage()
  const documentList = untrack(() => props.browser.documentList)
  return (
    <header>
      <Show when={documentList.folder()}>
        <ToolButton icon="back" label={t("quorvel.knowledge.parent")} onClick={documentList.leaveFolder} />
      </Show>
      <h3 title={props.collection.name}>
        {props.collection.name}
        <Show when={documentList.folder()}>{(folder) => <> / {folder().name}</>}</Show>
      </h3>
      <Show when={documentList.state.documents?.length ? props.papers : undefined}>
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

function Listing(props: BrowserProps) {
  const { t } = useLanguage()
  const documentList = untrack(() => props.browser.documentList)

  function open(document: KnowledgeDocument) {
    const { id = "", name = "" } = props.browser.selected() ?? {}
    const { folder, page } = documentList.state
    props.onOpen(document, { kb: id, folder: folder || undefined, page, library: name })
  }

  return (
    <DocumentListView
      documentList={documentList}
      empty={t(props.papers ? "quorvel.knowledge.emptyLibrary" : "quorvel.knowledge.emptyFolder")}
      emptyAction={
        <Show when={props.papers}>
          {(papers) => <AddPapersButton papers={papers()} collection={props.browser.listedID() ?? ""} />}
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
    </DocumentListView>
  )
}

/** The uploaded files. The agent can read those that are checked. */
function KnowledgeFiles(props: {
  bridge: KnowledgeBridge
  scope: KnowledgeScope
  /** Files can be removed only from the local services. */
  isLocal: boolean
}) {
  const { t } = useLanguage()
  const files = () => props.scope.state.library?.files ?? []
  const chosen = () => props.scope.state.selection.documents
  return (
    <Show
      when={files().length > 0}
      fallback={<LibraryEmpty icon="files">{t("quorvel.knowledge.emptyFiles")}</LibraryEmpty>}
    >
      <p data-slot="description">{t("quorvel.knowledge.filesNote", { count: FILE_LIMIT })}</p>
      <ul data-slot="files">
        <For each={files()}>
          {({ id, name }) => (
            <li title={name}>
              <Checkbox
                checked={chosen().includes(id)}
                disabled={!chosen().includes(id) && chosen().length >= FILE_LIMIT}
                onChange={(isOn) => void props.scope.toggle("documents", id, isOn)}
              >
                {name || t("quorvel.knowledge.untitled")}
              </Checkbox>
              <Show when={props.isLocal}>
                <RemoveButton bridge={props.bridge} document={{ id, name }} onRemoved={() => void props.scope.load()} />
              </Show>
            </li>
          )}
        </For>
      </ul>
    </Show>
  )
}
