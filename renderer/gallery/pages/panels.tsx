/*
 * Shows the parts that divide or fold a panel: tabs, accordions, collapsible text, a file tree,
 * split panes and a scroll view. Tabs and folding sections start from defaults and keep their own
 * state. The tree selection and the split ratio are controlled instead: the component reports a
 * change, the signal stores it, and the new value flows back in.
 */
import { createSignal, For } from "solid-js"
import { Exhibit } from "#renderer/gallery/exhibit.tsx"
import { RadioGroup } from "#renderer/kit/control/radio-group.tsx"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Accordion, StickyAccordionHeader } from "#renderer/kit/panel/accordion.tsx"
import { Collapsible, Disclosure } from "#renderer/kit/panel/collapsible.tsx"
import { ResizablePanels } from "#renderer/kit/panel/resize/panels.tsx"
import { PanelTabs, Tabs } from "#renderer/kit/panel/tabs.tsx"
import { ScrollView } from "#renderer/kit/scroll/scroll-view.tsx"
import { Tree } from "#renderer/kit/tree/tree.tsx"

const sentence = "考虑到热量在街区间传递，本文采用空间滞后模型估计绿地的降温作用。"
/**
 * The name serves as the id too, so names must be unique across the whole tree. It takes a single
 * parameter, which lets map call it directly: the index and the array that map also passes are
 * ignored.
 */
const file = (name: string) => ({ id: name, label: name })
/**
 * Having a children array is what makes a node a folder. The empty array of "figures" is still
 * truthy, so it gets a directory icon, while "refs.bib" has no children and gets a file icon.
 */
const project = [
  { ...file("figures"), children: [] },
  { ...file("sections"), children: ["引言.tex", "方法.tex", "结果.tex"].map(file) },
  { ...file("main.tex"), meta: "主文件" },
  file("refs.bib")
]

export default function Panels() {
  // Holds a node id, here that of a file inside "sections", so the initial selection lies one
  // level down.
  const [selected, setSelected] = createSignal("方法.tex")
  // An even split to begin with. Dragging the divider has an effect because onRatioChange writes
  // the new ratio back here.
  const [ratio, setRatio] = createSignal(0.5)
  // The label function returns an array, icon first and text second, and reads the expanded state
  // so that a folder's icon follows it. The sentence is repeated eight times to give the scroll
  // view a long text within the fixed height of 220px.
  return (
    <>
      <Exhibit title="Tabs, radio group">
        <PanelTabs>
          <PanelTabs.List>
            <For each={["城市绿地的降温效应", "审稿意见逐条回复"]}>
              {(title) => (
                <PanelTabs.Trigger value={title} closeButton={<PanelTabs.CloseButton />}>
                  <Icon name="file-text" />
                  {title}
                </PanelTabs.Trigger>
              )}
            </For>
          </PanelTabs.List>
        </PanelTabs>
        <For each={["alt", "pill"] as const}>
          {(variant) => (
            <Tabs variant={variant}>
              <Tabs.List>
                <For each={["全部", "文稿", "LaTeX"]}>{(kind) => <Tabs.Trigger value={kind}>{kind}</Tabs.Trigger>}</For>
              </Tabs.List>
            </Tabs>
          )}
        </For>
        <RadioGroup options={["合并", "并排"]} defaultValue="合并" fill />
        <Tabs variant="settings" orientation="vertical">
          <Tabs.List>
            <Tabs.SectionTitle>桌面</Tabs.SectionTitle>
            <For each={["通用", "快捷键"]}>{(page) => <Tabs.Trigger value={page}>{page}</Tabs.Trigger>}</For>
          </Tabs.List>
        </Tabs>
      </Exhibit>
      <Exhibit title="Accordion, collapsible, disclosure">
        <Accordion multiple defaultValue={["方法.tex"]}>
          <For each={["引言.tex", "方法.tex"]}>
            {(name) => (
              <Accordion.Item value={name}>
                <StickyAccordionHeader>
                  <Accordion.Trigger>
                    {name}
                    <Collapsible.Arrow />
                  </Accordion.Trigger>
                </StickyAccordionHeader>
                <Accordion.Content style={{ padding: "12px" }}>{sentence}</Accordion.Content>
              </Accordion.Item>
            )}
          </For>
        </Accordion>
        <Collapsible>
          <Collapsible.Trigger>
            已查阅 2 个文件
            <Collapsible.Arrow />
          </Collapsible.Trigger>
          <Collapsible.Content style={{ padding: "0 12px 12px" }}>{sentence}</Collapsible.Content>
        </Collapsible>
        <Disclosure preview={sentence} summary={(expanded) => (expanded ? "收起" : "展开全文")}>
          {sentence.repeat(3)}
        </Disclosure>
      </Exhibit>
      <Exhibit title="Tree, split panes, scroll view">
        <ResizablePanels
          label="调整分栏"
          mode="split"
          direction="horizontal"
          ratio={ratio()}
          onRatioChange={setRatio}
          style={{ height: "220px" }}
        >
          <div style={{ "padding-right": "8px" }}>
            <Tree
              aria-label="项目文件"
              nodes={project}
              selectedId={selected()}
              onSelect={(node) => setSelected(node.id)}
              label={(node, state) => [
                <FileIcon
                  node={{ path: node.id, type: node.children ? "directory" : "file" }}
                  expanded={state.expanded}
                />,
                node.label
              ]}
            />
          </div>
          <ScrollView>
            <p style={{ padding: "0 16px" }}>{sentence.repeat(8)}</p>
          </ScrollView>
        </ResizablePanels>
      </Exhibit>
    </>
  )
}
