/*
 * Runs hostile or unusual HTML through the sanitizer and compares the markup that comes back. Each
 * row is independent, and needs a DOM, because the sanitizer returns an empty string where
 * DOMPurify is unsupported.
 */
import { expect, test } from "vitest"
import { sanitizeMarkdown } from "#renderer/content/markdown/render/sanitize.ts"

// A pattern stands where part of the output varies, such as ids, whose prefix is a checksum of the
// input. In the marker row, "api" becomes "markdown-", the checksum and "-api", and the
// backreference demands the same id inside `url(#…)`. The doubled backslash puts `u\72l(` into the
// HTML, an escaped "url" that the sanitizer drops because of its backslash.
test.for([
  ['<div style="position:fixed;inset:0;color:red">a</div>', '<div style="color:red">a</div>'],
  ['<p style="background:url(https://a.org/x)">a</p>', /^<p( style="background-color:initial")?>a<\/p>$/],
  ['<p id="api" class="sr-only" data-component="dialog" popover>a</p>', "<p>a</p>"],
  ['<form action="https://a.org"><input name="api"><button>a</button></form>', "a"],
  ["<style>*{display:none}</style><iframe></iframe><video src=x></video>a", "a"],
  ['<table background="https://a.org/x"></table>', "<table></table>"],
  ['<a href="javascript:alert(1)">a</a><a href="/session">b</a><a href="file:///x">c</a>', "abc"],
  [
    '<a href="章节/%E4%BA%8C%20稿.tex:12">a</a><a href="//a.org/b.tex">b</a><a href="c:d.tex">c</a><a href="d/">d</a>',
    /^<a href="[^"]+" data-file="章节\/二 稿.tex" title="章节\/二 稿.tex">a<\/a>bcd$/
  ],
  ['<a href="https://a.org/" rel="me">a</a>', /rel="me noopener noreferrer" target="_blank"/],
  ['<img src="blob:x" onerror="alert(1)" alt="图">', "<span>图</span>"],
  ['<img src="图/a%20b.png" onerror="alert(1)" alt="图">', /^<span [^>]*data-picture="图\/a b.png"[^>]*><\/span>$/],
  [
    '<img src="https://a.org/?q=1" srcset="https://b.org 2x">',
    /^<span [^>]*data-address="https:\/\/a.org\/\?q=1"[^>]*><\/span>$/
  ],
  ['<img src="data:image/png;base64,AA==">', '<img src="data:image/png;base64,AA==">'],
  ['<svg height="auto"><image href="https://a.org/x"/><a href="https://a.org">a</a></svg>', "<svg><a>a</a></svg>"],
  ['<svg><rect fill="u\\72l(https://a.org)" stroke="url(https://a.org)"/></svg>', "<svg><rect></rect></svg>"],
  ['<svg><marker id="api"/><path marker-end="url(#api)"/></svg>', /id="(markdown-\w+-api)".*url\(#\1\)/],
  ['<svg><set attributeName="href" to="x"/><animate/></svg>', "<svg></svg>"],
  ['<svg><animate attributeName="opacity" to="0"/></svg>', /<animate attributeName="opacity"/]
] as const)("%s", ([html, expected]) => {
  // A string must equal the whole output, so one leftover attribute fails the row. A pattern
  // without anchors, as for `rel`, checks only the part that it names.
  if (typeof expected === "string") expect(sanitizeMarkdown(html)).toBe(expected)
  else expect(sanitizeMarkdown(html)).toMatch(expected)
})
