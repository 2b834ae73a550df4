import { createSignal, Show, untrack } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"

/** What the user has asked for stays shown when its row scrolls out and back. */
const allowed = new Set<string>()

/** Nothing is requested before a click. */
export function RemoteImage(props: { address: string; alt: string }) {
  const { t } = useI18n()
  const [state, setState] = createSignal<"held" | "shown" | "failed">(
    allowed.has(untrack(() => props.address)) ? "shown" : "held"
  )

  function load() {
    allowed.add(props.address)
    setState("shown")
  }

  function fail() {
    allowed.delete(props.address)
    setState("failed")
  }

  const label = () => {
    const host = new URL(props.address).host
    const action = t(state() === "failed" ? "ui.markdown.image.failed" : "ui.markdown.image.load", { host })
    return props.alt ? `${action} · ${props.alt}` : action
  }

  return (
    <Show
      when={state() === "shown"}
      fallback={
        <Button variant="outline" size="small" icon="photo" label={label()} title={props.address} onClick={load} />
      }
    >
      <img referrerpolicy="no-referrer" src={props.address} alt={props.alt} onError={fail} />
    </Show>
  )
}
