import { Show } from "solid-js"
import { citationURL } from "#renderer/content/citation/source.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { Subtitle } from "#renderer/timeline/tool/basic.tsx"

/**
 * An address from a model or a web page. Only http and https addresses become links, which open in the user's browser.
 */
export function WebLink(props: { href: string; text?: string | undefined }) {
  const platform = usePlatform()
  function open(event: MouseEvent, url: string) {
    event.preventDefault()
    event.stopPropagation()
    platform.openExternal(url)
  }
  return (
    <Show when={citationURL(props.href)} fallback={<Subtitle text={props.text ?? props.href} />}>
      {(url) => (
        <a data-slot="tool-subtitle" href={url()} title={url()} onClick={(event) => open(event, url())}>
          {props.text ?? props.href}
        </a>
      )}
    </Show>
  )
}
