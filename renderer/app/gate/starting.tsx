import { createDelayedPending } from "#renderer/kit/display/loader.tsx"
import { Splash } from "#renderer/kit/display/logo.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./gate.css"

/** Covers the window while it starts. Adds a text if that takes long. */
export function Starting() {
  const { t } = useLanguage()
  const takesLong = createDelayedPending(() => true, 1500)
  return (
    <div data-component="gate" data-starting="">
      <Splash />
      <p role="status">{takesLong() ? t("app.starting") : ""}</p>
    </div>
  )
}
