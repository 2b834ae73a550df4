/*
 * Draws one radio button per engine, with its texts taken from the `ENGINES` table. The selection
 * lives in the parent, which receives each change and passes the new value back.
 */
import { createUniqueId, For } from "solid-js"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { ENGINES, type LatexEngine, latexEngines } from "#renderer/session/dock/latex/engine.ts"
import "./options.css"

/**
 * With `value` undefined no button is checked. `disabled` acts on the fieldset and so on the whole
 * group.
 */
export function LatexEngineOptions(props: {
  value: LatexEngine | undefined
  disabled: boolean
  onChange: (engine: LatexEngine) => void
}) {
  // The generated name ties the buttons into one group and keeps them separate from another
  // instance.
  const [{ t }, name] = [useLanguage(), createUniqueId()]
  return (
    <fieldset class="qv-latex-engine-options" disabled={props.disabled}>
      <legend>{t("quorvel.latex.engineChoice")}</legend>
      <div>
        <For each={latexEngines}>
          {(engine) => (
            <label data-selected={flag(props.value === engine)}>
              <input
                type="radio"
                name={name}
                value={engine}
                aria-label={ENGINES[engine].label}
                checked={props.value === engine}
                onChange={() => props.onChange(engine)}
              />
              <b>{ENGINES[engine].label}</b>
              <span>{t(ENGINES[engine].use)}</span>
              <small>{t(`${ENGINES[engine].use}Description`)}</small>
            </label>
          )}
        </For>
      </div>
    </fieldset>
  )
}
