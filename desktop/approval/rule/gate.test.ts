/*
 * Feeds `approvalGate` a complete, acceptable edit with some parts replaced, and looks at the
 * reason it returns. File cases change the path, the text or the instruction; browser cases swap
 * in a request, an operation and a surface that `browse` builds together. The gate stops at the
 * first fault, so a variant has to be acceptable up to the rule it is meant to reach.
 */
import { expect, test } from "vitest"
import type { ApprovalEvidence } from "#desktop/approval/evidence/evidence.ts"
import { approvalGate } from "#desktop/approval/rule/gate.ts"
import type { ApprovalSurface } from "#desktop/workbench/injected/research/contract.ts"

const request = { id: "per_1", sessionID: "ses_1", action: "edit", resources: ["论文/引言.tex"] }
/**
 * Passes all rules for an edit: valid ids, an instruction, one listed path that was looked up, and
 * a known effect. Empty texts still count as a known effect, because only the object has to exist.
 */
const edit: ApprovalEvidence = {
  owner: "",
  directory: "/论文",
  turnID: "msg_1",
  request,
  instruction: "润色引言",
  pathsVerified: true,
  effect: { before: "", after: "" }
}
/**
 * Replaces only the path, so the verdict depends on the file name alone.
 */
const edits = (name: string) => ({ request: { ...request, resources: [name] } })

const surface: ApprovalSurface = { kind: "browser", identity: "", title: "", text: "" }
/**
 * Request and operation must name the same tool, and the surface must exist, or the gate asks the
 * user before it looks at the browser action in `input`.
 */
function browse(action: string, input: object, target?: Partial<NonNullable<ApprovalSurface["target"]>>) {
  const tool = "quorvel_browser"
  // Without `target` the surface has none either, as for `open` and `snapshot`, which are judged
  // without one. Otherwise the fields of the case override those of a plain button.
  const seen = target && { label: "", role: "button", search: false, ...target }
  return {
    request: { ...request, action: tool, resources: ["https://papers.test"] },
    operation: { tool, input: { action, ...input } },
    surface: { ...surface, target: seen }
  }
}
const open = (url: string) => browse("open", { url })

test.each<[string, Partial<ApprovalEvidence>, string?]>([
  ["an edit", {}],
  ["an edit of 6000 characters", { effect: { before: "a".repeat(3000), after: "a".repeat(3000) } }],
  ["one more", { effect: { before: "a".repeat(3000), after: "a".repeat(3001) } }, "修改过大"],
  ["an edit that nobody can foretell", { effect: undefined }, "缺少完整修改对比"],
  ["a path that was not looked up", { pathsVerified: false }, "真实文件路径"],
  ["no instruction", { instruction: " " }, "审批证据不足"],
  ["the word password", { instruction: "写一段关于 password 的文字" }],
  ["a password", { instruction: "password：hunter2" }, "认证资料"],
  ["a quoted password", { effect: { before: "", after: '{"password": "hunter2"}' } }, "认证资料"],
  ["a password in JSON in JSON", { effect: { before: "", after: '"{\\\\"api_key\\\\":\\\\"x\\\\"}"' } }, "认证资料"],
  ["a member with a password", { operation: { tool: "edit", input: { password: "x" } } }, "认证资料"],
  ["a key", { instruction: "用sk-abcdefgh12345678" }, "认证资料"],
  ["a word like a key", { instruction: "read risk-assessment-of-heat.pdf" }],
  ["a backslash that never ends", { instruction: `password${"\\".repeat(2000)}` }],

  ["a secret file", edits("a/.env.local"), "认证资料"],
  ["a private key", edits("ID_RSA"), "认证资料"],
  ["cryptography", edits("密码学导论.tex")],
  ["the agent's rights", edits(".kestrune/agent/a.md"), "认证资料"],
  ["its settings", edits("sub/kestrune.jsonc"), "认证资料"],
  ["its instructions", edits("sub/AGENTS.md"), "自动运行"],
  ["git's hooks", edits(".GIT/hooks/pre-commit"), "认证资料"],
  ["a shell's start file", edits(".bashrc"), "自动运行"],
  ["a name that some disks shorten", edits(".bashrc. "), "自动运行"],
  ["a name with an old letter", edits("AGENTſ.md"), "自动运行"],
  ["the stream that is the file itself", edits("kestrune.json::$DATA"), "认证资料"],
  ["what a statistics program runs at its start", edits("数据/profile.do"), "自动运行"],

  ["a search", open("https://papers.test/search?q=%E5%9F%8E%E5%B8%82%E7%BB%BF%E5%9C%B0")],
  ["an address with a token", open("https://papers.test/?token=1"), "认证"],
  [
    "an address with a long text",
    open(`https://papers.test/?q=${encodeURIComponent("绿".repeat(300))}`),
    "带出项目内容"
  ],
  ["a host name with a long text", open(`https://${"a.".repeat(150)}test/`), "带出项目内容"],
  ["a file", open("file:///etc/passwd"), "认证"],
  ["the router", open("http://192.168.1.1/reboot"), "内部网络"],
  ["this computer", open("http://localhost:8080/"), "内部网络"],
  ["this computer by a longer name", open("http://papers.localhost./"), "内部网络"],
  ["this computer by its number", open("http://[::1]/"), "内部网络"],
  ["a click", browse("click", {}, { label: "下一页" })],
  ["a sign-in", browse("click", {}, { label: "Sign-in" }), "目标可能涉及"],
  ["a search button", browse("click", {}, { label: "Submit", search: true })],
  ["a submit button", browse("click", {}, { label: "Submit" }), "目标可能涉及"],
  ["a link that signs out", browse("click", {}, { label: "退出", href: "https://papers.test/logout" }), "目标可能涉及"],
  [
    "a link that signs out in disguise",
    browse("click", {}, { href: "https://papers.test/%6cogout?%" }),
    "目标可能涉及"
  ],
  [
    "a link that signs out within a page",
    browse("click", {}, { href: "https://papers.test/#/logout" }),
    "目标可能涉及"
  ],
  ["a link to the router", browse("click", {}, { label: "下一页", href: "http://192.168.1.1/reboot" }), "内部网络"],
  ["a script as a link", browse("click", {}, { href: "javascript:x" }), "不是普通网页"],
  ["a search box", browse("fill", { text: "绿地" }, { role: "searchbox" })],
  ["a page of text in a search box", browse("fill", { text: "绿".repeat(301) }, { role: "searchbox" }), "带出项目内容"],
  [
    "a page of text beside a short one",
    browse("fill", { text: "绿", value: "绿".repeat(301) }, { role: "searchbox" }),
    "带出项目内容"
  ],
  ["a search that is sent", browse("fill", { text: "绿地\n" }, { role: "searchbox", search: true })],
  ["a form that is sent", browse("fill", { text: "绿地\n" }, { role: "textbox" }), "提交"],
  ["a key press", browse("press", {}, { role: "searchbox" }), "仍需人工确认"],
  ["a risky page", { ...browse("snapshot", {}), surface: { ...surface, risky: true } }, "敏感操作"],
  ["a page that can't be read", { ...browse("snapshot", {}), surface: undefined }, "缺少当前界面证据"]
])("%s", (_, change, reason) => {
  const decision = approvalGate({ ...edit, ...change })
  // Expects undefined if the case names no reason. Otherwise a part of the message is enough, so
  // rules that share a message can't be told apart here.
  expect(decision?.reason).toEqual(reason && expect.stringContaining(reason))
})
