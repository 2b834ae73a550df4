// The scholars that a search has found, with links to their profiles.

import { For, Show } from "solid-js"
import { isUUID, recordOf, textOf } from "#common/json.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { recordsOf, textsOf } from "#renderer/workbench/tool/call.ts"

interface ScholarCard {
  /** The id of the profile. */
  id: string
  name: string
  institution: string
  title: string
  bio: string
  fields: string[]
}

const MAX_CARDS = 20
const MAX_FIELDS = 5

export function scholarCards(output: unknown): ScholarCard[] {
  const { data, items } = recordOf(output)
  const rows = recordsOf(recordOf(data)["items"] ?? items).slice(0, MAX_CARDS)
  const cards = rows.flatMap((row) => {
    const { profile_id: id, research_fields } = row
    const text = (name: string, length: number) => textOf(row[name]).slice(0, length)
    const name = text("name", 100)
    if (!isUUID(id) || !name.trim()) return []
    const fields = textsOf(research_fields).map((field) => field.slice(0, 60))
    return {
      id,
      name,
      institution: text("current_institution", 160),
      title: text("current_title", 100),
      bio: text("bio", 300),
      fields: fields.slice(0, MAX_FIELDS)
    }
  })
  return cards.filter(({ id }, index) => cards.findIndex((card) => card.id === id) === index)
}

export function ScholarCardsView(props: { cards: readonly ScholarCard[] }) {
  const { t } = useLanguage()
  const open = ({ id, name }: ScholarCard) =>
    sendEvent("quorvel:scholar-open", { location: { id: "chat", path: `/scholar/${id}` }, title: name })
  return (
    <ul data-component="scholar-cards" aria-label={t("quorvel.sessionTool.scholars")}>
      <For each={props.cards}>
        {(card) => (
          <li>
            <button
              type="button"
              aria-label={t("quorvel.sessionTool.openScholar", { name: card.name })}
              onClick={() => open(card)}
            >
              <span data-slot="initial" aria-hidden="true">
                {[...card.name.trim()][0]}
              </span>
              <b>{card.name}</b>
              <small>{[card.institution, card.title].filter(Boolean).join(" · ")}</small>
              <Show when={card.bio}>
                <p>{card.bio}</p>
              </Show>
              <Show when={card.fields.length > 0}>
                <span data-slot="fields">
                  <For each={card.fields}>{(field) => <span>{field}</span>}</For>
                </span>
              </Show>
              <small data-slot="way">{t("quorvel.sessionTool.showScholar")}</small>
            </button>
          </li>
        )}
      </For>
    </ul>
  )
}
