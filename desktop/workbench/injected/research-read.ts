/*
 * Combines the reading of the page with bibliographic metadata, links to files and verification
 * hints. If `browserDOM` returns undefined because its starting element is gone, no hints are
 * collected. The metadata is first grouped by name in a map, from which each field then takes its
 * values. Links are gathered in a separate pass.
 */
import type { Injected } from "#desktop/workbench/injected/contract.ts"
import { browserDOM } from "#desktop/workbench/injected/research/browser-dom.ts"
import type { AcademicHints } from "#desktop/workbench/injected/research/contract.ts"
import { attribute, findAll, shownText } from "#desktop/workbench/injected/research/dom.ts"
import { verificationHints } from "#desktop/workbench/injected/research/verification-hints.ts"
import { isVisible } from "#desktop/workbench/injected/research/visible.ts"

const read: Injected<"research-read"> = (options) => {
  const reading = browserDOM(options)
  return reading && { ...reading, hints: academicResearchHints() }
}
export default read

/** The names of meta elements, most of which are meant for academic search engines. */
const FIELDS = {
  title: ["citation_title", "dc.title"],
  authors: ["citation_author", "citation_authors", "dc.creator"],
  journal: ["citation_journal_title", "citation_conference_title", "prism.publicationname"],
  date: ["citation_publication_date", "citation_date", "citation_online_date", "citation_year", "dc.date"],
  volume: ["citation_volume"],
  issue: ["citation_issue"],
  first_page: ["citation_firstpage"],
  last_page: ["citation_lastpage"],
  doi: ["citation_doi", "prism.doi"],
  arxiv: ["citation_arxiv_id"],
  pdf_url: ["citation_pdf_url"]
}
/**
 * Tested against address and link text together: "/pdf/12" and "paper.pdf?x=1" match by address,
 * "Full-text" by wording.
 */
const FILE_LINK =
  /\.(pdf|caj|epub|docx?)([?#]|$)|\/pdf(\/|$)|\bpdf\b|全文下载|下载全文|整本下载|caj ?下载|full[- ]text/i
const MAX_FILES = 8
const MAX_AUTHORS = 30

/** Reads the bibliographic metadata of the page, and its links to files. */
function academicResearchHints(): AcademicHints {
  const values = new Map<string, string[]>()
  for (const meta of findAll("meta[name][content]")) {
    // Lower case is needed because the names in `FIELDS` are compared exactly, so "DC.Title" would
    // otherwise be missed.
    const name = attribute(meta, "name")!.toLowerCase()
    const value = attribute(meta, "content")!.trim().slice(0, 500)
    // A repeated name collects its values, so three "citation_author" elements give a list of
    // three.
    if (value) values.set(name, [...(values.get(name) ?? []), value])
  }
  const paper = Object.entries(FIELDS).flatMap(([field, names]) => {
    // The order in `FIELDS` is the priority: "citation_date" counts only without a
    // "citation_publication_date".
    const found = names.map((name) => values.get(name)).find(Boolean)
    return found ? [[field, field === "authors" ? found.slice(0, MAX_AUTHORS) : found[0]!] as const] : []
  })
  // A page that has "dc.title" but no "citation_title" gets no `paper`.
  return {
    ...(values.has("citation_title") && { paper: Object.fromEntries(paper) }),
    files: findFileLinks(),
    verification: verificationHints()
  }
}

function findFileLinks() {
  const found = new Map<string, string>()
  for (const link of findAll("a[href]")) {
    const { href } = link as HTMLAnchorElement
    if (found.size === MAX_FILES) break
    if (!/^https?:/.test(href) || found.has(href) || !FILE_LINK.test(`${attribute(link, "href")} ${link.textContent}`))
      continue
    // A hidden link isn't stored, so a later visible link to the same address can still be taken.
    if (isVisible(link)) found.set(href, shownText(link).slice(0, 60))
  }
  return Array.from(found, ([url, label]) => ({ label, url }))
}
