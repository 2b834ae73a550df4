/*
 * Gives the Simplified Chinese explanations of compile failures, with a title, a detail and steps
 * for each cause. The keys follow the English file, whose type is imported to check this object
 * and is erased at run time. The object holds only fixed strings, with no placeholders to fill in,
 * so a caller can show an entry as soon as it has split the steps into lines.
 */
import type { Translation } from "#renderer/kit/language/texts.ts"
import type en from "#renderer/latex/failure/advice/texts/en.ts"

/**
 * The steps break at \n in the same places as the English ones: three entries for program, package
 * and unicode, two for the other causes. Keep the numbers equal when a step is added or removed,
 * so that readers of each language get the same advice. LaTeX commands, package options and file
 * extensions stay in Latin letters, because the reader has to type or find them exactly. The
 * Chinese full stop after a command, as in the advice on underscores, belongs to the sentence and
 * not to the command.
 */
export default {
  "quorvel.diagnosis.engine.title": "文档需要 XeLaTeX",
  "quorvel.diagnosis.engine.detail": "用到的宏包或模板不能在当前引擎下运行。",
  "quorvel.diagnosis.engine.steps": "在“编译选项”中把编译引擎改为 XeLaTeX。\n重新编译。",
  "quorvel.diagnosis.program.title": "文档不能运行程序",
  "quorvel.diagnosis.program.detail": "minted 等宏包要借助其他程序。文档可能来自别人，所以在这里不能运行任何程序。",
  "quorvel.diagnosis.program.steps":
    "代码改用 listings 宏包排版，把 minted 环境换成 lstlisting。\n图形先在别处生成，再作为 PDF 插入。\n如果要保留 minted，先在能运行它的电脑上用 finalizecache 选项编译，上传生成的 _minted 文件夹，再把选项改为 frozencache。",
  "quorvel.diagnosis.package.title": "缺少宏包或文档类",
  "quorvel.diagnosis.package.detail": "项目和 TeX 中都没有这个文件。",
  "quorvel.diagnosis.package.steps":
    "检查 \\usepackage 或 \\documentclass 中的名称。\n如果是模板自带的文件，把它上传到主文件所在的文件夹。\n否则用 TeX 的包管理器安装它。",
  "quorvel.diagnosis.font.title": "找不到字体",
  "quorvel.diagnosis.font.detail": "编译用的电脑上没有文档或模板指定的字体。",
  "quorvel.diagnosis.font.steps":
    "安装这个字体，或把字体文件上传到项目中，并按文件名指定。\n中文文档也可以改用 TeX 自带的字体：\\documentclass[fontset=fandol]{ctexart}。",
  "quorvel.diagnosis.image.title": "无法读取图片",
  "quorvel.diagnosis.image.detail": "图片不存在，或引擎不支持它的格式。",
  "quorvel.diagnosis.image.steps": "确认图片已上传，路径和大小写都一致。\n把其他格式转换为 PDF、PNG 或 JPEG。",
  "quorvel.diagnosis.file.title": "找不到引入的文件",
  "quorvel.diagnosis.file.detail": "项目中没有这个文件，它可能改了名或换了位置。",
  "quorvel.diagnosis.file.steps":
    "核对 \\input 或 \\include 中的路径和大小写，路径从主文件所在的文件夹写起。\n如果缺少这个文件，把它上传到项目中。",
  "quorvel.diagnosis.math.title": "数学符号不在公式中",
  "quorvel.diagnosis.math.detail": "正文中出现了 _、^ 等数学符号，或公式没有结束。",
  "quorvel.diagnosis.math.steps": "用一对 $ 括起公式，中间不要有空行。\n正文中的下划线写成 \\_。",
  "quorvel.diagnosis.environment.title": "环境或参数没有结束",
  "quorvel.diagnosis.environment.detail": "\\begin 没有对应的 \\end，或参数没有收尾。",
  "quorvel.diagnosis.environment.steps":
    "检查每个 \\begin 是否都有同名的 \\end。\n先结束内层的环境和花括号，再结束外层的。",
  "quorvel.diagnosis.undefinedEnvironment.title": "环境未定义",
  "quorvel.diagnosis.undefinedEnvironment.detail": "环境名拼写有误，或没有加载提供它的宏包。",
  "quorvel.diagnosis.undefinedEnvironment.steps":
    "检查环境名的拼写。\n在导言区加载所需宏包，如 align 需要 amsmath；定理环境用 \\newtheorem 声明。",
  "quorvel.diagnosis.duplicate.title": "命令重复定义",
  "quorvel.diagnosis.duplicate.detail": "模板或某个宏包已经定义了同名命令。",
  "quorvel.diagnosis.duplicate.steps":
    "给你的命令换个名字，或用 \\renewcommand 覆盖原有定义。\n如果是两个宏包冲突，去掉其中一个。",
  "quorvel.diagnosis.preamble.title": "命令只能用在导言区",
  "quorvel.diagnosis.preamble.detail": "\\usepackage 等命令不能写在 \\begin{document} 之后。",
  "quorvel.diagnosis.preamble.steps":
    "把它移到主文件的 \\begin{document} 之前。\n删去子文件中的 \\documentclass 和 \\begin{document}。",
  "quorvel.diagnosis.unicode.title": "有字符无法排版",
  "quorvel.diagnosis.unicode.detail": "当前引擎不支持某个字符，或文件不是 UTF-8 编码。",
  "quorvel.diagnosis.unicode.steps":
    "排版中文请改用 XeLaTeX，并加载 ctex。\n否则替换这个字符，留意误输入的全角标点。\n把文件保存为 UTF-8 编码。",
  "quorvel.diagnosis.alignment.title": "& 的位置不对",
  "quorvel.diagnosis.alignment.detail": "& 出现在表格之外，或某一行的列数过多。",
  "quorvel.diagnosis.alignment.steps": "正文和参考文献中的 & 写成 \\&。\n核对表格的列数，每行以 \\\\ 结束。",
  "quorvel.diagnosis.brace.title": "花括号没有闭合",
  "quorvel.diagnosis.brace.detail": "TeX 没有找到参数结尾的 }。",
  "quorvel.diagnosis.brace.steps": "在报错行及其前面查找缺少的 }。\n百分号写成 \\%，否则它会注释掉这一行余下的内容。",
  "quorvel.diagnosis.item.title": "列表缺少 \\item",
  "quorvel.diagnosis.item.detail": "列表是空的，或第一个条目前有其他文字。",
  "quorvel.diagnosis.item.steps": "每个条目以 \\item 开头，并删去空列表。\n如果出错的是参考文献，至少引用一篇文献。",
  "quorvel.diagnosis.bibliography.title": "找不到参考文献库",
  "quorvel.diagnosis.bibliography.detail": "项目中没有这个 .bib 文件，所以引用都显示为问号。",
  "quorvel.diagnosis.bibliography.steps":
    "核对 \\bibliography 或 \\addbibresource 中的名称和大小写。\n如果缺少这个文件，把它上传到项目中。",
  "quorvel.diagnosis.reference.title": "有引用没有解析",
  "quorvel.diagnosis.reference.detail": "找不到引用的键或文献库。其他错误使编译提前结束时，也会出现这种情况。",
  "quorvel.diagnosis.reference.steps": "先修复其他错误。\n核对 \\cite 和 \\ref 中的键，并确认 .bib 文件在项目中。",
  "quorvel.diagnosis.timeout.title": "编译超时",
  "quorvel.diagnosis.timeout.detail": "可能有命令在无限循环，或图片、绘图过于复杂。",
  "quorvel.diagnosis.timeout.steps": "检查最近定义的命令是否调用了自身。\n压缩大图，把复杂的绘图先导出为 PDF 再插入。",
  "quorvel.diagnosis.auxiliary.title": "辅助文件已过期",
  "quorvel.diagnosis.auxiliary.detail": "biblatex 留下的文件与现在的参考文献设置不一致。",
  "quorvel.diagnosis.auxiliary.steps":
    "删除上传的 .aux 和 .bcf 文件；如果有 .bib 文件，也删除 .bbl。\nbiblatex 和 BibTeX 样式只保留一种，然后重新编译。",
  "quorvel.diagnosis.command.title": "命令未定义",
  "quorvel.diagnosis.command.detail": "命令拼写有误，或没有加载提供它的宏包。",
  "quorvel.diagnosis.command.steps":
    "检查拼写；命令后紧跟文字时，中间加一个空格。\n在导言区加载所需宏包，或用 \\newcommand 定义它。"
} satisfies Translation<typeof en>
