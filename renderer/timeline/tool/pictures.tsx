/*
 * Filters the files of a result down to pictures and draws a button for each, followed by one
 * `UnseenFiles` for the same pictures. Missing files count as an empty list, and without a picture
 * nothing is rendered.
 */
import { createMemo, For, Show } from "solid-js"
import type { FilePart } from "#common/records/message.ts"
import { isPicture } from "#renderer/timeline/message/message-content.ts"
import { PictureButton } from "#renderer/timeline/message/picture-button.tsx"
import { UnseenFiles } from "#renderer/timeline/message/unseen-files.tsx"
import "./pictures.css"

/** The pictures that an outside tool has returned. */
export function ReturnedPictures(props: { files: readonly FilePart[] | undefined }) {
  const pictures = createMemo(() => (props.files ?? []).filter(isPicture))
  return (
    <Show when={pictures().length > 0}>
      <div data-slot="returned-pictures">
        <For each={pictures()}>{(file) => <PictureButton file={file} />}</For>
      </div>
      <UnseenFiles files={pictures()} />
    </Show>
  )
}
