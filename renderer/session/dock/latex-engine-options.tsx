/*
 * Renders the offered engines as a group of radio buttons with a label, a use and a description
 * for each. The parent owns the selection: a change is reported through `onChange` and shows once
 * it comes back as `value`.
 */
import { createUniqueId, For } from "solid-js"
import { LATEX_ENGINES, OFFERED_ENGINES, type OfferedEngine } from "#common/latex/engine.ts"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./latex-engine-options.css"

/**
 * Undefined means that nothing is selected yet. Disabling the fieldset disables all its radio
 * buttons at once, for example while a reply is being sent.
 */
export function LatexEngineOptions(props: {
  value: OfferedEngine | undefined
  disabled: boolean
  onChange: (engine: OfferedEngine) => void
}) {
  const { t } = useLanguage()
  // Radio buttons exclude each other by name, so a unique one keeps two groups on a page apart.
  const name = createUniqueId()
  return (
    <fieldset class="qv-latex-engine-options" disabled={props.disabled}>
      <legend>{t("quorvel.latex.engineChoice")}</legend>
      <div>
        <For each={OFFERED_ENGINES}>
          {(engine) => (
            <label data-selected={flag(props.value === engine)}>
              <input
                type="radio"
                required
                name={name}
                value={engine}
                aria-label={LATEX_ENGINES[engine].label}
                checked={props.value === engine}
                onChange={() => props.onChange(engine)}
              />
              <b>{LATEX_ENGINES[engine].label}</b>
              <span>{t(`quorvel.latex.engineUse.${engine}`)}</span>
              <small>{t(`quorvel.latex.engineUse.${engine}.description`)}</small>
            </label>
          )}
        </For>
      </div>
    </fieldset>
  )
}
