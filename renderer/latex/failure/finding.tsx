/*
 * Renders one finding as a translated explanation around its raw log excerpt.
 */
import { For } from "solid-js"
import type { LatexCompileFinding } from "#renderer/latex/failure/diagnosis.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./finding.css"

/** Explains a likely cause of an error, and what to do about it. */
export function LatexFinding(props: { finding: LatexCompileFinding }) {
  const { t } = useLanguage()
  // The key "math" with the part "steps" gives quorvel.diagnosis.math.steps, so each diagnosis key
  // needs all three texts. Line breaks in the steps text separate the list items.
  const diagnosisText = (part: "title" | "detail" | "steps") => t(`quorvel.diagnosis.${props.finding.key}.${part}`)
  return (
    <article data-component="latex-finding">
      <h4>{diagnosisText("title")}</h4>
      <p>{diagnosisText("detail")}</p>
      <pre>{props.finding.evidence}</pre>
      <h5>{t("quorvel.compile.steps")}</h5>
      <ol>
        <For each={diagnosisText("steps").split("\n")}>{(step) => <li>{step}</li>}</For>
      </ol>
    </article>
  )
}
