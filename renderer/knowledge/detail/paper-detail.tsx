// Shows one work in place of the list in which it was found.

import { createEffect, For, lazy, on, onMount, Show, untrack } from "solid-js"
import type { KnowledgeDocument } from "#common/cloud/knowledge.ts"
import { ZoomStepper } from "#renderer/content/artifact/zoom.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { Tag } from "#renderer/kit/display/chip.tsx"
import { Loader } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { flag } from "#renderer/kit/part.ts"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { describeItem, type KnowledgeDetailItem } from "#renderer/knowledge/detail/item.ts"
import {
  createKnowledgeDetail,
  type KnowledgeDetailController
} from "#renderer/knowledge/detail/paper-detail-controller.ts"
import { DocumentState, HighlightedText, WorkLine } from "#renderer/knowledge/paper/paper-text.tsx"
import { RemoveButton } from "#renderer/knowledge/paper/remove.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./paper-detail.css"

const PdfPages = lazy(() => import("#renderer/content/pdf/pages.tsx"))

interface KnowledgeDetailProps {
  bridge: KnowledgeBridge
  /** Not reactive: each item gets its own view. */
  item: KnowledgeDetailItem
  onClose: () => void
  /** Undefined if documents can't be removed. */
  onRemoved: (() => void) | undefined
}

export function KnowledgeDetail(props: KnowledgeDetailProps) {
  const { t } = useLanguage()
  const item = untrack(() => props.item)
  const { title, library, work, types } = describeItem(item)
  const detail = untrack(() => createKnowledgeDetail(props.bridge, item, () => props.onClose()))
  const { state } = detail
  let back!: HTMLButtonElement
  let article!: HTMLElement
  // What has opened gets the focus, so that the keys scroll it. Space on the button would close it again.
  onMount(() => detail.mayFocus() && article.focus({ preventScroll: true }))
  createEffect(
    on(
      () => state.viewing,
      (viewing) => !viewing && detail.mayFocus() && back.focus(),
      { defer: true }
    )
  )

  return (
    <section data-component="knowledge-detail" aria-label={title}>
      <header>
        <ToolButton ref={back} icon="back" label={t("quorvel.knowledge.back")} onClick={detail.goBack} />
        <span title={state.viewing ? title : library}>{state.viewing ? title : library}</span>
        <Show when={state.viewing}>
          <ZoomStepper percent={state.zoom} onChange={detail.setZoom} />
        </Show>
      </header>
      <Show when={state.viewing && detail.pdf()}>
        {(opened) => (
          <div data-slot="original">
            <PdfPages
              pdf={opened().pdf}
              scale={state.zoom / 100}
              page={state.page}
              phrases={state.phrases}
              mayFocus={detail.mayFocus}
            />
          </div>
        )}
      </Show>
      <article ref={article} data-main-field="" tabIndex={0} hidden={state.viewing}>
        <h2>{title}</h2>
        <WorkLine work={work} />
        <Show when={types.length > 0}>
          <p data-slot="types">
            <For each={types}>{(type) => <Tag>{type}</Tag>}</For>
          </p>
        </Show>
        <Actions {...props} detail={detail} />
        <Notice detail={detail} />
        {item.kind === "hit" ? <Passages detail={detail} item={item} /> : <Text detail={detail} document={item.doc} />}
      </article>
    </section>
  )
}

function Actions(props: KnowledgeDetailProps & { detail: KnowledgeDetailController }) {
  const { t } = useLanguage()
  const isOpening = () => props.detail.state.opening
  return (
    <div data-slot="actions">
      <Button size="small" icon="comment" onClick={props.detail.send}>
        {t("quorvel.knowledge.send")}
      </Button>
      <Button
        size="small"
        icon="copy"
        // The caret stays where the citation will be pasted.
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => void props.detail.copy()}
      >
        {t("quorvel.knowledge.copyCitation")}
      </Button>
      <Show when={describeItem(props.item).viewable}>
        <Button
          size="small"
          icon={isOpening() ? undefined : "eye"}
          disabled={isOpening()}
          title={props.item.kind === "hit" ? t("quorvel.knowledge.previewNote") : undefined}
          onClick={() => void props.detail.preview()}
        >
          <Show when={isOpening()}>
            <Loader />
          </Show>
          {t("quorvel.knowledge.preview")}
        </Button>
      </Show>
      <Show when={props.item.kind === "doc" && props.onRemoved && props.item.doc}>
        {(document) => (
          <RemoveButton bridge={props.bridge} document={document()} onRemoved={() => props.onRemoved?.()} />
        )}
      </Show>
    </div>
  )
}

function Notice(props: { detail: KnowledgeDetailController }) {
  const { t, intl } = useLanguage()
  const notice = () => props.detail.state.notice
  const isDone = () => notice() === "sent" || notice() === "copied"
  const missing = () =>
    new Intl.ListFormat(intl()).format(props.detail.missing.map((part) => t(`quorvel.knowledge.missing.${part}`)))
  return (
    <div
      role="status"
      data-slot="notice"
      data-done={flag(isDone())}
      data-incomplete={flag(notice() === "copiedInPart")}
    >
      <Show when={notice()}>
        {(kind) => (
          <>
            <Icon name={isDone() ? "circle-check" : "circle-alert"} size="small" />
            <span>{t(`quorvel.knowledge.notice.${kind()}`, { parts: missing() })}</span>
          </>
        )}
      </Show>
    </div>
  )
}

function Passages(props: { detail: KnowledgeDetailController; item: KnowledgeDetailItem & { kind: "hit" } }) {
  const { t } = useLanguage()
  return (
    <Show when={props.item.passages.length > 0}>
      <h3>{t("quorvel.knowledge.passages")}</h3>
      <For each={props.item.passages}>
        {(passage) => (
          <figure>
            <Show when={describeItem(props.item).viewable && passage.page}>
              {(number) => (
                <Button
                  variant="ghost-accent"
                  size="compact"
                  disabled={props.detail.state.opening}
                  onClick={() => void props.detail.preview(passage)}
                >
                  {t("quorvel.knowledge.passagePage", { page: number() })}
                </Button>
              )}
            </Show>
            <blockquote>
              <HighlightedText text={passage.text} />
            </blockquote>
          </figure>
        )}
      </For>
    </Show>
  )
}

/** Pages without text, for example with a picture only, leave runs of blank lines. */
const BLANK_LINES = /\n{3,}/g

function Text(props: { detail: KnowledgeDetailController; document: KnowledgeDocument }) {
  const { t } = useLanguage()
  const state = () => props.detail.state
  const isUnread = () => !props.document.preview && !props.document.state
  return (
    <>
      <DocumentState document={props.document} />
      <Show when={props.document.description}>
        <h3>{t("quorvel.knowledge.summary")}</h3>
        <p data-slot="text">{props.document.description}</p>
      </Show>
      <Show when={state().unavailable || isUnread()}>
        <p data-slot="note">{t("quorvel.knowledge.contentUnavailable")}</p>
      </Show>
      <Show when={props.document.preview && !state().text}>
        <Button
          data-slot="read"
          size="small"
          variant="outline"
          disabled={state().reading}
          onClick={() => void props.detail.loadText()}
        >
          {t(state().reading ? "quorvel.knowledge.loading" : "quorvel.knowledge.readContent")}
        </Button>
      </Show>
      <Show when={state().text}>
        {(text) => (
          <>
            <h3>{t("quorvel.knowledge.content")}</h3>
            <p data-slot="text">{text().content.replace(BLANK_LINES, "\n\n")}</p>
            <Show when={text().truncated}>
              <p data-slot="note">{t("quorvel.knowledge.contentPartial")}</p>
            </Show>
          </>
        )}
      </Show>
    </>
  )
}
