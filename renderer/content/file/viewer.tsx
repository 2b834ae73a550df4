/*
 * Shows a file as media or, through the fallback, as code with search and line selection. The code
 * part only lays out the elements and passes events on; the controller supplies the search and
 * selection handlers.
 */
import { Show } from "solid-js"
import { createViewer } from "#renderer/content/file/file-viewer-controller.ts"
import { FileSearchBar } from "#renderer/content/file/find/bar.tsx"
import { FileMedia } from "#renderer/content/file/media.tsx"
import type { FileProps } from "#renderer/content/file/props.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./viewer.css"

export default function Viewer(props: FileProps) {
  // The fallback is a function, so the code viewer and its controller aren't created until it is
  // called.
  return <FileMedia media={props.media} fallback={() => <CodeViewer {...props} />} />
}

function CodeViewer(props: FileProps) {
  const { t } = useLanguage()
  let wrapper!: HTMLDivElement
  let container!: HTMLDivElement
  let overlay!: HTMLDivElement
  // The elements are passed as functions because the refs are assigned only when the JSX below is
  // created, after this call.
  const { find, selection } = createViewer(props, {
    wrapper: () => wrapper,
    container: () => container,
    overlay: () => overlay
  })
  // With line selection the wrapper is a tab stop; otherwise -1 still lets it take focus by click
  // or script, which its key handler needs. The capturing listeners run before those of the
  // elements inside, so search sees a pointer press before the selection does.
  return (
    <div
      ref={wrapper}
      data-component="file"
      data-mode={props.mode}
      {...(props.enableLineSelection
        ? { tabIndex: 0, role: "group", "aria-label": t("ui.file.lines") }
        : { tabIndex: -1 })}
      classList={{ ...props.classList, [props.class ?? ""]: Boolean(props.class) }}
      onFocus={find.onFocus}
      onKeyDown={selection.onKeyDown}
      on:pointerdown={{ capture: true, handleEvent: find.onPointerDown }}
      on:copy={{ capture: true, handleEvent: selection.onCopy }}
    >
      <Show when={find.open()}>
        <FileSearchBar find={find} wrapper={wrapper} />
      </Show>
      <div ref={container} on:pointerdown={selection.onPointerDown} />
      <div ref={overlay} data-slot="file-overlay" />
    </div>
  )
}
