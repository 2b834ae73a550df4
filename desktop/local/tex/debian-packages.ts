// Names the Debian package that has a missing LaTeX package. Debian divides TeX into a few large ones.

import { existsSync } from "node:fs"
import { messageText } from "#common/native/message-text.ts"

/** The packages and classes that documents load most. All others would be a list of thousands. */
const CONTENTS = {
  "cm-super-minimal": "type1ec",
  "latex-cjk-common": "CJK CJKfntef CJKnumb CJKutf8",
  lmodern: "lmodern",
  "tex-gyre": "tgheros tgpagella tgtermes",
  "texlive-bibtex-extra": "apacite biblatex bibunits gbt7714 multibib",
  "texlive-fonts-extra": `
    academicons aurical bbm bbold beramono cabin ccicons cmbright cochineal dsfont ebgaramond erewhon esvect
    eulervm FiraSans fontawesome fontawesome5 fourier inconsolata kpfonts lato libertine libertinus
    libertinust1math mathabx mathdesign montserrat newpxmath newpxtext newtxmath newtxtext newtxtt opensans
    roboto sourcecodepro stix stix2`,
  "texlive-fonts-recommended": "eurosym marvosym txfonts wasysym",
  "texlive-games": "go logicpuzzle skak sudoku xskak",
  "texlive-humanities": `
    covington eledmac eledpar expex gb4e jurabase ledmac linguex qtree reledmac reledpar tree-dvips verse`,
  "texlive-lang-arabic": "arabtex bidi xepersian",
  "texlive-lang-chinese": `
    ctex ctexart ctexbeamer ctexbook ctexhook ctexpatch ctexrep fdulogo fduthesis nanicolle zhlineskip zhlipsum
    zhnumber`,
  "texlive-lang-cjk": "CJKpunct xeCJK xeCJKfntef",
  "texlive-lang-german": "german",
  "texlive-lang-japanese": "bxjscompat bxwareki jsarticle jslogo luatexja luatexja-fontspec plautopatch",
  "texlive-lang-korean": "kotex",
  "texlive-lang-other": "cjhebrew",
  "texlive-latex-extra": `
    a0poster a4wide abstract accsupp achemso acro acronym adjustbox animate anyfontsize appendix arydshln
    background beamerposter beamerthemefocus beamerthememetropolis bigfoot bithesis blindtext boxedminipage
    braket breakurl calligra cancel cases changepage changes chngcntr chngpage cleveref comment csquotes
    csvsimple currfile datatool datetime datetime2 diagbox dirtytalk doclicense doi draftwatermark emptypage
    endfloat endnotes enumitem environ epigraph esint etoc europecv exam floatrow flushend fmtcount fncychap
    fnpos fontaxes fontsize footmisc framed fullpage fvextra gensymb glossaries glossaries-extra hyperxmp
    hyphenat icomma ifoddpage imakeidx import isodate kantlipsum lastpage lettrine lipsum listingsutf8 makecell
    marginnote mathalfa mathalpha mathastext mdframed media9 minitoc minted moderncv morewrites movie15 multirow
    nag needspace newunicodechar nicefrac nomencl notoccite nowidow ntheorem numprint onlyamsmath orcidlink
    paralist pdfcomment pdfx placeins prettyref probsoln regexpatch relsize sectsty semantic silence standalone
    stfloats subfigure subfiles tabu tabularray tcolorbox textpos thmtools threeparttable threeparttablex
    titlesec titletoc titling tocbibind tocloft tocvsec2 todonotes totalcount totcount totpages translations
    type1cm units upgreek upquote varwidth vmargin wrapfig xifthen xpatch xstring zref-base zref-savepos
    zref-totpages zref-xr`,
  "texlive-latex-recommended": `
    beamer beamerarticle bicaption booktabs caption chapterbib cite cmap crop empheq eso-pic etoolbox everysel
    extarticle fancybox fancyref fancyvrb filehook float fontspec footnote hologo lineno listings mathrsfs
    mathspec mathtools memhfixc memoir metalogo microtype newfloat overcite parskip pdflscape pdfpages
    polyglossia ragged2e scrartcl scrbook scrextend scrhack scrkbase scrlayer-notecolumn scrlayer-scrpage
    scrletter scrlfile scrlogo scrlttr2 scrreprt setspace subcaption subfig textcase tocbasic translator
    typearea unicode-math xcoffins xcolor xkeyval xltxtra xmpmulti xunicode`,
  "texlive-luatex": "lua-widow-control luatex85",
  "texlive-metapost": "feynmp-auto",
  "texlive-music": "gchords guitar harmony leadsheets lilyglyphs musixtex songs",
  "texlive-pictures": `
    chemfig circuitikz forest pgf pgf-pie pgfgantt pgfkeys pgfopts pgfplots qcircuit qrcode quantikz
    smartdiagram tikz tikz-cd tikz-feynman tikz-qtree tikz-timing tikzpagenodes tikzposter tufte-book
    tufte-handout venndiagram`,
  "texlive-plain-generic": "dirtree mathdots multido nth soul ulem",
  "texlive-pstricks": "pst-all pstricks",
  "texlive-publishers": `
    aastex631 acmart apa6 apa7 asmeconf asmejour bgteubner classicthesis cquthesis elsarticle elteikthesis
    hep-paper hfutthesis hgbthesis hithesis hitszthesis IEEEconf IEEEtran iodhbwm jwjournal langscibook llncs
    mnras nature njustthesis njuthesis nwafuthesis pkuthss quantumarticle resumecls revtex4-1 revtex4-2 schule
    thuthesis uestcthesis xduthesis`,
  "texlive-science": `
    accents algcompatible algorithm algorithm2e algorithmic algorithmicx algpseudocode axodraw2 bussproofs
    bytefield cartonaugh chemformula chemmacros chemsec ebproof extarrows hepnames hepparticles interval
    karnaugh-map logicproof mhchem nicematrix physics prftree pseudo rbt-mathnotes sciposter SIunits siunitx
    statistik stmaryrd tensor yhmath`,
  tipa: "tipa"
}
/** Languages by the names that babel has for them, and the font encodings of their scripts. */
const LANGUAGES = {
  "texlive-lang-arabic": "arabic farsi",
  "texlive-lang-cyrillic": `
    belarusian bulgarian mongolian russian serbian serbianc ukrainian ot2enc t2aenc t2benc t2cenc x2enc`,
  "texlive-lang-czechslovak": "czech slovak",
  "texlive-lang-european": `
    afrikaans albanian bosnian breton croatian danish dutch estonian finnish friulan hungarian icelandic irish
    kurmanji latin latvian lithuanian macedonian magyar norsk nynorsk occitan piedmontese romanian romansh samin
    scottish slovene swedish turkish turkmen welsh`,
  "texlive-lang-french": "acadian basque canadien francais french frenchb",
  "texlive-lang-german": "austrian german germanb naustrian ngerman ngermanb nswissgerman swissgerman",
  "texlive-lang-greek": "greek ibycus polutonikogreek lgrenc",
  "texlive-lang-italian": "italian",
  "texlive-lang-other": `
    azerbaijani bahasa bahasai bahasam esperanto ethiop georgian hebrew hindi indon indonesian interlingua
    lowersorbian lsorbian malay melayu thai uppersorbian usorbian vietnamese t4enc t5enc`,
  "texlive-lang-polish": "polish",
  "texlive-lang-portuguese": "brazil brazilian portuges portuguese",
  "texlive-lang-spanish": "catalan galician spanish"
}
/** Fonts that templates of Chinese universities choose. The packages above don't bring them. */
const FONTS = {
  "fonts-texgyre-math": /^(texgyre\w+-math|TeX Gyre \w+ Math)/i,
  "fonts-texgyre": /^(texgyre|TeX Gyre)/i,
  "fonts-noto-cjk-extra": /^Noto (Serif|Sans) CJK/i,
  "texlive-fonts-extra": /^(xits|libertinus|stix)/i
}
const MISSING_FILE = /^LaTeX Error: File `([^']+)\.(?:sty|cls)' not found/
const MISSING_LANGUAGE = /(?:language definition file (\w+)\.ldf was|Encoding file `(\w+)\.def') not found/
const MISSING_FONT = /^Package fontspec Error: The font "([^"]+)" cannot be found/

/** Adds to an error of LaTeX what to install on Debian, and on systems made from it. */
export function adviseDebianPackage(message: string, isDebian = existsSync("/etc/debian_version")) {
  const name = isDebian && (packageWithFile(message) ?? packageWithLanguage(message) ?? packageWithFont(message))
  return name ? messageText("local.debianPackage", { error: message.replace(/\.$/, ""), name }) : message
}

const packageWithFile = (message: string) => packageNaming(MISSING_FILE.exec(message)?.[1], CONTENTS)

function packageWithLanguage(message: string) {
  const [, language, fontEncoding] = MISSING_LANGUAGE.exec(message) ?? []
  return packageNaming(language ?? fontEncoding, LANGUAGES)
}

const packageNaming = (name: string | undefined, packages: Record<string, string>) =>
  name && Object.entries(packages).find(([, names]) => names.split(/\s+/).includes(name))?.[0]

function packageWithFont(message: string) {
  const font = MISSING_FONT.exec(message)?.[1]
  return font && Object.entries(FONTS).find(([, names]) => names.test(font))?.[0]
}
