import { onCleanup, untrack } from "solid-js"
import type { QuestionInfo, QuestionRequest } from "#common/records/question.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { flushPersisted, persisted, removePersisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import { useKeepUnsentPrompt } from "#renderer/prompt/history/keep-unsent-prompt.ts"
import { showFailure } from "#renderer/prompt/send/failure.ts"
import { textPart } from "#renderer/prompt/state/parts.ts"
import { createQuestionReply } from "#renderer/session/dock/question/reply.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

export type QuestionController = ReturnType<typeof createQuestionController>

interface QuestionState {
  tab: number
  choices: Choice[]
  /** Whether the text field for a custom answer is open. */
  editing: boolean
  minimized: boolean
  /** Set before the answer is sent, because the server's event may arrive before its response. */
  answered: boolean
}

const NO_QUESTION: QuestionInfo = { question: "", header: "", options: [] }

export function createQuestionController(props: { request: QuestionRequest; onSubmit: () => void }) {
  const sdk = useSDK()
  const sync = useSync()
  const platform = usePlatform()
  const keepUnsentPrompt = useKeepUnsentPrompt()
  const { t } = useLanguage()
  const { id, sessionID, questions } = untrack(() => props.request)
  const { scope, directory } = untrack(sdk)
  // The state is stored, so that it survives a reload or a visit to another session, and is the same in all windows.
  const target = Persist.shared(Persist.serverSession(scope, directory, sessionID, `question:${id}`))
  const choices = questions.map(emptyChoice)
  const initialState: QuestionState = { tab: 0, choices, editing: false, minimized: false, answered: false }
  const [state, update] = persisted(target, initialState, platform)
  const setAnswered = (answered: boolean) => update((draft) => (draft.answered = answered))

  const { sending, reply, reject } = createQuestionReply({
    request: () => props.request,
    onSettled(hasArrived) {
      if (!hasArrived) setAnswered(false)
      props.onSubmit()
    },
    onError(error) {
      setAnswered(false)
      showFailure(t("common.requestFailed"), error, t)
    }
  })

  onCleanup(() => {
    // The question is still open: the user has only switched to another session.
    if (sync().data.question[sessionID]?.some((request) => request.id === id)) return
    const isAnswered = state.answered
    const typedText = state.choices.flatMap(({ custom }) => custom.trim() || []).join("\n")
    removePersisted(target, platform)
    if (typedText && !isAnswered) keepUnsentPrompt([textPart(typedText)])
  })

  const questionAt = (index: number) => props.request.questions[index] ?? NO_QUESTION
  const choiceAt = (index: number) => state.choices[index] ?? emptyChoice()
  const question = () => questionAt(state.tab)
  const choice = () => choiceAt(state.tab)
  const isLast = () => state.tab >= state.choices.length - 1
  const canContinue = () => !sending() && !lacksAnswer(choice(), question())

  function edit(editing: boolean, change: (choice: Choice, question: QuestionInfo) => void) {
    if (sending()) return
    const currentQuestion = question()
    update((draft) => {
      Object.assign(draft, { editing, answered: false })
      change(draft.choices[draft.tab] ?? emptyChoice(), currentQuestion)
    })
  }

  const goToQuestion = (tab: number) => sending() || update((draft) => Object.assign(draft, { tab, editing: false }))
  const openCustom = () => edit(true, pickCustom)

  async function next() {
    if (!canContinue()) return
    if (!isLast()) return void goToQuestion(state.tab + 1)
    const skippedIndex = state.choices.findIndex((each, index) => lacksAnswer(each, questionAt(index)))
    if (skippedIndex >= 0) return void goToQuestion(skippedIndex)
    setAnswered(true)
    // Other windows must know that it was answered before the question disappears, or they would restore the typed
    // answer.
    await flushPersisted(platform)
    await reply(state.choices.map(answerOf))
  }

  return {
    state,
    sending,
    question,
    choice,
    isLast,
    canContinue,
    answered: (index: number) => answerOf(choiceAt(index)).length > 0,
    pick: (label: string) => edit(false, (draft, currentQuestion) => pick(draft, currentQuestion, label)),
    openCustom,
    toggleCustom: () =>
      question().multiple && choice().customOn ? edit(false, (draft) => (draft.customOn = false)) : openCustom(),
    typeCustom: (text: string) => edit(true, (draft) => (draft.custom = text)),
    closeCustom: () => edit(false, (draft) => (draft.customOn = draft.custom.trim() !== "")),
    toggleMinimized: () => update((draft) => (draft.minimized = !draft.minimized)),
    goToQuestion,
    next,
    reject
  }
}

interface Choice {
  /** The selected labels, in the order of selection. */
  picked: string[]
  /** The custom answer. Kept even if it isn't selected. */
  custom: string
  customOn: boolean
}

const emptyChoice = (): Choice => ({ picked: [], custom: "", customOn: false })

function answerOf({ picked, custom, customOn }: Choice) {
  const customAnswer = customOn ? custom.trim() : ""
  return customAnswer && !picked.some((label) => label.trim() === customAnswer)
    ? [...picked, customAnswer]
    : [...picked]
}

function pick(choice: Choice, question: QuestionInfo, label: string) {
  if (!question.multiple) return void Object.assign(choice, { picked: [label], customOn: false })
  const others = choice.picked.filter((other) => other !== label)
  choice.picked = others.length < choice.picked.length ? others : [...others, label]
}

function pickCustom(choice: Choice, question: QuestionInfo) {
  choice.customOn = true
  if (!question.multiple) choice.picked = []
}

/** A question without custom answers needs a selection, because the server would take an empty answer as a yes. */
const lacksAnswer = (choice: Choice, question: QuestionInfo) =>
  question.custom === false && answerOf(choice).length === 0
