/*
 * Shows the agent's question for a LaTeX engine as a form of its own and sends the choice back as
 * a normal question reply. A request is first recognized by comparing it with the shared question.
 * The form then holds the selected engine until the reply settles, and a failed reply leaves it
 * open for another try.
 */
import { createSignal, Show } from "solid-js"
import { LATEX_ENGINE_QUESTION, LATEX_ENGINES, type OfferedEngine } from "#common/latex/engine.ts"
import type { QuestionRequest } from "#common/records/question.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Card } from "#renderer/kit/display/card.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { DockPrompt } from "#renderer/session/dock/dock-frame.tsx"
import { LatexEngineOptions } from "#renderer/session/dock/latex-engine-options.tsx"
import { createQuestionReply } from "#renderer/session/dock/question/reply.ts"
import "./latex-engine-dock.css"

/**
 * A request without questions fails at the header, since `question` is then undefined. `custom`
 * must be exactly false, because this dock has no field for an own answer.
 */
export function isLatexEngineQuestion({ questions: [question, ...more] }: QuestionRequest) {
  const { header, options } = LATEX_ENGINE_QUESTION
  if (more.length > 0 || question?.header !== header || question.custom !== false) return false
  // Compares the labels in order, so an added, renamed or moved option makes this return false.
  return question.options.map(({ label }) => label).join() === options.map(({ label }) => label).join()
}

export function SessionLatexEngineDock(props: { request: QuestionRequest; onSubmit: () => void }) {
  const { t } = useLanguage()
  const [engine, setEngine] = createSignal<OfferedEngine>()
  // Stays true after the first failure. The alert also checks `sending`, so it disappears during a
  // new try and returns if that fails too.
  const [hasFailed, setFailed] = createSignal(false)
  const { sending, reply, reject } = createQuestionReply({
    request: () => props.request,
    onSettled: () => props.onSubmit(),
    onError(error) {
      console.warn("The choice of the engine was not delivered", error)
      setFailed(true)
    }
  })
  const heading = () => props.request.questions[0]?.question

  // Handles the submit button and the Enter key alike. Without `preventDefault` the browser would
  // submit the form itself and load a page.
  function confirm(event: SubmitEvent) {
    event.preventDefault()
    const chosenEngine = engine()
    // Replies with the label and not the key, in the form of one list of answers per question.
    if (chosenEngine) void reply([[LATEX_ENGINES[chosenEngine].label]])
  }

  return (
    <form class="qv-latex-engine-dock" aria-label={heading()} aria-busy={sending()} onSubmit={confirm}>
      <DockPrompt
        kind="latex-engine"
        label={t("quorvel.latex.engineCreate")}
        header={
          <>
            <Icon name="latex" />
            {t("quorvel.latex.engineCreate")}
          </>
        }
        request={<h3>{heading()}</h3>}
        footer={
          <>
            <small>{t("quorvel.latex.engineHint")}</small>
            <Button size="small" variant="ghost" disabled={sending()} onClick={reject}>
              {t("quorvel.latex.engineCancel")}
            </Button>
            <Button size="small" variant="contrast" type="submit" disabled={sending() || !engine()}>
              {t("quorvel.latex.engineConfirm")}
            </Button>
          </>
        }
      >
        <LatexEngineOptions value={engine()} disabled={sending()} onChange={setEngine} />
        <Show when={hasFailed() && !sending()}>
          <Card variant="error" role="alert">
            {t("quorvel.latex.engineReplyFailed")}
          </Card>
        </Show>
      </DockPrompt>
    </form>
  )
}
