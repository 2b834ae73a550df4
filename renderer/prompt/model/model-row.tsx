// A model's name, tags and price, as shown in both model pickers.

import { For, Show } from "solid-js"
import { Tag } from "#renderer/kit/display/chip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { type ModelPlan, modelPlan, planPrice, useQuorvelModelPrices } from "#renderer/prompt/model/price.ts"
import type { ListedModel } from "#renderer/state/model/models.ts"
import { isFreeKestruneModel } from "#renderer/state/model/providers.ts"
import "./model-row.css"

export function ModelRow(props: { model: ListedModel }) {
  const { t } = useLanguage()
  return (
    <span data-component="model-row">
      <span data-slot="name">{props.model.name}</span>
      <Show when={isFreeKestruneModel(props.model.provider.id, props.model.cost)}>
        <Tag>{t("model.tag.free")}</Tag>
      </Show>
      <Show when={props.model.latest}>
        <Tag>{t("model.tag.latest")}</Tag>
      </Show>
      <Show when={props.model.capabilities.lacksTools}>
        <Tag>{t("model.tag.noTools")}</Tag>
      </Show>
      <Show when={modelPlan(props.model)}>{(plan) => <PlanPrice plan={plan()} />}</Show>
    </span>
  )
}

export function ModelTooltip(props: { model: ListedModel }) {
  const { t, intl } = useLanguage()
  function facts() {
    const { capabilities, limit } = props.model
    const inputs = (["text", "image", "pdf", "audio", "video"] as const).filter((kind) => capabilities.input[kind])
    const names = new Intl.ListFormat(intl()).format(inputs.map((kind) => t(`model.input.${kind}`)))
    return [
      inputs.length > 0 && t("model.tooltip.inputs", { inputs: names }),
      capabilities.reasoning && t("model.tooltip.reasoning"),
      limit.context > 0 && t("model.tooltip.context", { limit: limit.context.toLocaleString(intl()) })
    ].filter(Boolean)
  }
  return (
    <div data-component="model-tooltip">
      <strong>
        {props.model.provider.name} · {props.model.name}
      </strong>
      <For each={facts()}>{(fact) => <span>{fact}</span>}</For>
    </div>
  )
}

function PlanPrice(props: { plan: ModelPlan }) {
  const prices = useQuorvelModelPrices()
  const price = () => planPrice(props.plan, prices())
  return (
    <Show when={price().multiplier}>
      <span data-slot="price">
        <Show when={price().list}>{(list) => <s>{withSign(list())}</s>}</Show>
        {withSign(price().multiplier)}
      </span>
    </Show>
  )
}

const withSign = (multiplier: string) => (/\d$/.test(multiplier) ? `${multiplier}×` : multiplier)
