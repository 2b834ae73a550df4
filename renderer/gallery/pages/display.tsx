/*
 * Shows type styles, tags, avatars, waiting indicators, moving text and cards. One step counter
 * drives all the samples that move: two buttons change it, and the progress circle, the number and
 * the text effects derive their state from it. The other samples are fixed.
 */
import { createSignal, For } from "solid-js"
import { Exhibit, Row } from "#renderer/gallery/exhibit.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { Avatar } from "#renderer/kit/display/avatar.tsx"
import { Card, CardDescription, CardTitle } from "#renderer/kit/display/card.tsx"
import { Keybind, Tag } from "#renderer/kit/display/chip.tsx"
import { Loader, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Splash } from "#renderer/kit/display/logo.tsx"
import { ProgressCircle } from "#renderer/kit/display/progress-circle.tsx"
import { Spinner } from "#renderer/kit/display/spinner.tsx"
import { AnimatedNumber } from "#renderer/kit/display/text/animated-number.tsx"
import { TextReveal } from "#renderer/kit/display/text/reveal.tsx"
import { TextShimmer } from "#renderer/kit/display/text/shimmer.tsx"
import { TextStrikethrough } from "#renderer/kit/display/text/strikethrough.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"

export default function Display() {
  // At 9 the circle shows 9 * 4 = 36 percent, and the odd number turns on the shimmer and the
  // strikethrough and picks the first text of the reveal. One step on, at 10, the circle shows 40
  // percent, both effects are off and the second text is revealed. Each click thus plays every
  // transition.
  const [step, setStep] = createSignal(9)
  // The braces in the citation sample come from a string, because a bare brace in JSX opens an
  // expression; the result reads \cite{key}. The zh-Hant language on that paragraph lets the
  // browser choose glyphs for Traditional Chinese. The card tuples are "as const" so that variant
  // and icon name keep their literal types when destructured.
  return (
    <>
      <Exhibit title="Type">
        <p style={{ font: "var(--font-display)" }}>下午好 32</p>
        <p style={{ font: "var(--font-title)" }}>页面标题 22</p>
        <p style={{ font: "var(--font-message)" }}>
          正文 15：称<em>NDVI</em>的作用“显著”——但是……
        </p>
        <p lang="zh-Hant">
          介面 13 <code>\cite{"{key}"} != 引用</code>
        </p>
      </Exhibit>
      <Exhibit title="Tags, keys, avatars, waiting">
        <Row>
          <Tag>免费</Tag>
          <Tag variant="accent">最新</Tag>
          <Tag size="large">技能</Tag>
          <Keybind keys={["Ctrl", "Shift", "p"]} />
          <Keybind keys={["⌘", "k"]} variant="ghost" />
        </Row>
        <Row>
          <Avatar size="small" fallback="城市绿地" background="var(--v2-avatar-bg-blue)" />
          <Avatar fallback="林知远" />
          <Avatar size="large" fallback="thesis" background="var(--v2-avatar-bg-purple)" />
          <Splash />
        </Row>
        <Row>
          <Loader />
          <Spinner />
          <ProgressCircle percentage={step() * 4} />
          <LoadingStatus>正在加载知识库…</LoadingStatus>
        </Row>
      </Exhibit>
      <Exhibit title="Text in motion">
        <TextShimmer text="正在查阅 3 个文件" active={step() % 2 === 1} />
        <p>
          已完成 <AnimatedNumber value={step()} /> 项，共 24 项
        </p>
        <p>
          <TextReveal text={step() % 2 ? "核对参考文献的格式" : "改写模型设定"} travel={4} />
          （当前）
        </p>
        <TextStrikethrough text="补上空间权重矩阵的定义" active={step() % 2 === 1} />
        <Row>
          <Button size="compact" onClick={() => setStep(step() - 1)}>
            上一步
          </Button>
          <Button size="compact" onClick={() => setStep(step() + 1)}>
            下一步
          </Button>
        </Row>
      </Exhibit>
      <Exhibit title="Cards">
        <Card variant="error">
          <CardTitle>
            <Icon name="circle-alert" />
            无法加载项目
          </CardTitle>
          <CardDescription>请检查网络，然后重试。</CardDescription>
        </Card>
        <For
          each={
            [
              ["warning", "warning", "有 2 处引用未定义"],
              ["success", "circle-check", "已保存"],
              ["info", "info", "对话已压缩"]
            ] as const
          }
        >
          {([variant, icon, text]) => (
            <Card variant={variant}>
              <CardTitle>
                <Icon name={icon} />
                {text}
              </CardTitle>
            </Card>
          )}
        </For>
      </Exhibit>
    </>
  )
}
