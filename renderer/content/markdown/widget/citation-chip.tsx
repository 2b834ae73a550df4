/*
 * Shows a citation as a small button in the text and decides where its source appears. A click
 * first offers the source to the opener from the context, and the card opens only if that
 * declines. The card leaves out each detail that the source lacks, and passes clicks on its link
 * to the link opener.
 */
import { createSignal, Show, useContext } from "solid-js"
import { CitationOpener } from "#renderer/content/citation/citation-context.ts"
import { citationLabel, type CitationSource, citationURL } from "#renderer/content/citation/source.ts"
import { useLinkOpener } from "#renderer/content/markdown/widget/links.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { BarePopover } from "#renderer/kit/popup/popover.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"
import "./citation-chip.css"

/** The source's number in the text. A click shows the source beside the conversation, or else on a card. */
export function CitationChip(props: { source: CitationSource; number: number; page: string | undefined }) {
  const { t } = useLanguage()
  const openLink = useLinkOpener()
  const openSource = useContext(CitationOpener)
  const [isOpen, setOpen] = createSignal(false)
  // Solid runs a component once, so the label and byline are functions that read the props anew.
  // As constants they would keep the first number after a renumbering.
  const label = () => citationLabel(props.number, props.page)
  // Authors "Lee" and year 2020 give "Lee (2020)", and a year alone gives "(2020)". With neither,
  // the empty string hides the paragraph.
  const byline = () => [props.source.authors, props.source.year && `(${props.source.year})`].filter(Boolean).join(" ")

  // By default the link at the card's end takes the focus, which would scroll a long excerpt away.
  function focusCard(event: Event) {
    event.preventDefault()
    // The card itself can take the focus because of its tabIndex, and keyboard users can then
    // scroll it.
    if (event.target instanceof HTMLElement) event.target.focus({ preventScroll: true })
  }

  // In onOpenChange, openSource is called only on opening. If it returns true, the signal stays
  // false and no card appears; on closing, the source isn't offered again.
  return (
    <BarePopover
      placement="top-start"
      gutter={6}
      open={isOpen()}
      onOpenChange={(open) => setOpen(open && !openSource(props.source))}
    >
      <BarePopover.Trigger
        class="markdown-citation-chip"
        aria-label={`${t("ui.citation.source")} ${label()}: ${props.source.title}`}
        // The trigger would cancel the press, and the browser would then report the click as one by keyboard.
        on:pointerdown={(event) => event.stopPropagation()}
      >
        {label()}
      </BarePopover.Trigger>
      <BarePopover.Portal>
        <BarePopover.Content class="markdown-citation-preview" tabIndex={0} onOpenAutoFocus={focusCard}>
          <Show when={props.source.library}>
            {(name) => <small>{t("ui.citation.library", { name: translateMessage(t, name()) })}</small>}
          </Show>
          <BarePopover.Title class="markdown-citation-title">{props.source.title}</BarePopover.Title>
          <Show when={byline()}>{(text) => <p>{text()}</p>}</Show>
          <Show when={props.source.source}>{(text) => <small>{text()}</small>}</Show>
          <Show when={props.source.excerpt}>{(text) => <blockquote>{text()}</blockquote>}</Show>
          <Show when={citationURL(props.source.url ?? "")}>
            {(url) => (
              <a
                href={url()}
                title={url()}
                target="_blank"
                rel="noopener noreferrer"
                on:click={openLink}
                on:auxclick={openLink}
              >
                {t("ui.citation.open")}
                <Icon name="arrow-up-right" size="small" />
              </a>
            )}
          </Show>
        </BarePopover.Content>
      </BarePopover.Portal>
    </BarePopover>
  )
}
