/** What the workbook editor would compute otherwise than other programs, and where it would spoil what the user enters. */
export const EDITOR_CORRECTIONS: [module: string, from: string, to: string][] = [
  // 8.325 is 8.33 with two decimals, though a hundred times as much is a little less than 832.5.
  ["numfmt/lib/round.js", "round(number * p, 0)", "round(Number((number * p).toPrecision(15)), 0)"],
  // With dots the day comes first everywhere. With a short year it may as well be 26.06.15, or no day at all.
  [
    "numfmt/lib/parseValue.js",
    "l10n.preferMDY ? dateTrieMD",
    "l10n.preferMDY && !/\\d\\. ?\\d+\\. ?\\d{4}/.test(value) ? dateTrieMD",
  ],
  [
    "numfmt/lib/parseValue.js",
    "date.sep === '.' && date.path.length === 3",
    "(date.sep === '.' && date.path.length === 3) || /[a-z]\\. ?[a-z]\\. ?y/.test(date.path)",
  ],
  // All formulas share the ranges that are read from their texts, and SUMIF widens the one that it is given.
  ["@univerjs/engine-formula/lib/es/index.js", "this._rangeData = range;", "this._rangeData = { ...range };"],
  // A month after 31 January is the end of February.
  [
    "@univerjs/engine-formula/lib/es/index.js",
    "excelDateSerial(new Date(Date.UTC(year, month, day)))",
    "excelDateSerial(new Date(Math.min(Date.UTC(year, month, day), Date.UTC(year, month + 1, 0))))",
  ],
  // A text that consists of digits, as most order numbers do, stays one when only the look of its cell changes.
  [
    "@univerjs/sheets/lib/es/index.js",
    "checkCellValueType(oldVal.v, oldVal.t)",
    "(oldVal.t ?? checkCellValueType(oldVal.v))",
  ],
  // As a number such a name would lose the zeros at its beginning, or its last digits.
  [
    "@univerjs/core/lib/es/index.js",
    "return Number(str) > Number.MAX_SAFE_INTEGER || str.length >= 18;",
    "return /^(0\\d|\\d{16})\\d*$/.test(str);",
  ],
  // An open port is never freed, and each opened workbook makes some twenty.
  [
    "@univerjs/core/lib/es/index.js",
    "if (!cancelled) callback();",
    "channel.port1.close(); if (!cancelled) callback();",
  ],
  // An article number can also be typed over another value. Its leading zeros go only where an amount stands.
  [
    "@univerjs/sheets-numfmt-ui/lib/es/index.js",
    "!(currentNumfmtValue === null || currentNumfmtValue === void 0 ? void 0 : currentNumfmtValue.pattern) && " +
      "(originCell === null || originCell === void 0 ? void 0 : originCell.t) !== CellValueType.STRING && " +
      "(originCell === null || originCell === void 0 ? void 0 : originCell.t) !== CellValueType.FORCE_STRING && " +
      "willLoseNumericPrecision(content)",
    "willLoseNumericPrecision(currentNumfmtValue?.pattern || originCell?.t === CellValueType.NUMBER" +
      ' ? content.replace(/^0+/, "") : content)',
  ],
  // A 7 that is typed where percentages stand is 7 %, not 700 %. A 0.07 is 7 % as well.
  [
    "@univerjs/sheets-numfmt-ui/lib/es/index.js",
    "stripErrorMargin(Number(numfmtInfo.v), 16)",
    "stripErrorMargin(Number(numfmtInfo.v) / (!numfmtInfo.z && Math.abs(numfmtInfo.v) >= 1 && " +
      'getPatternType(currentNumfmtValue?.pattern ?? "") === "percent" ? 100 : 1), 16)',
  ],
  // Filling down repeats a customs number. The editor counted on from it and lost its last digits.
  [
    "@univerjs/sheets/lib/es/index.js",
    "if (!matches.length) return",
    "if (!matches.length || matches.at(-1)[0].length > 15) return",
  ],
  // Picking a cell of another sheet for a formula ended the typing with a notice, since no cell was selected there.
  [
    "@univerjs/sheets/lib/es/index.js",
    "if (!selectionPrimary) return false;",
    "if (!selectionPrimary) return true;",
  ],
  // A size such as 10-12 or 5/8 is no day if the program that it is copied from calls it a text.
  [
    "@univerjs/sheets-ui/lib/es/index.js",
    "const pattern = this._getMsoNumfmtForNode(cell);",
    "const format = this._getMsoNumfmtForNode(cell); const pattern = isTextFormat(format) ? void 0 : format;",
  ],
  [
    "@univerjs/sheets-ui/lib/es/index.js",
    "if (!numfmtPattern) {",
    "if (!numfmtPattern) { if (isTextFormat(format)) numfmtPattern = format;",
  ],
  [
    "@univerjs/sheets-ui/lib/es/index.js",
    "cellValue.v = Number(cellValue.v);",
    "if (!isTextFormat(value.numfmtPattern)) cellValue.v = Number(cellValue.v);",
  ],
  ...["realRow, realCol", "actualRow, actualCol"].map((place): [string, string, string] => {
    const style = `worksheet === null || worksheet === void 0 ? void 0 : worksheet.getCellStyle(${place})`;
    const corrected = `isTextFormat(value.s?.n?.pattern) ? value.s : ${style}`;
    return ["@univerjs/sheets-ui/lib/es/index.js", style, corrected];
  }),
  // What is copied within the editor brings its format: a guessed one went to all cells that share its style.
  [
    "@univerjs/sheets-ui/lib/es/index.js",
    "getNumfmtParseValueFilter(String(value.v).trim())",
    "(pasteFrom ? null : getNumfmtParseValueFilter(String(value.v).trim()))",
  ],
  // Pasting added a blank to lines from Windows, and dropped an empty first cell and texts such as "<li@example.com>".
  [
    "@univerjs/sheets-ui/lib/es/index.js",
    'text.trim().split("\\n")',
    'text.replace(/\\r?\\n$/, "").split(/\\r?\\n/)',
  ],
  [
    "@univerjs/sheets-ui/lib/es/index.js",
    // biome-ignore lint/suspicious/noTemplateCurlyInString: it is the module's own.
    "<td>${column}</td>",
    // biome-ignore lint/suspicious/noTemplateCurlyInString: so is this.
    '<td>${column.replaceAll("&", "&amp;").replaceAll("<", "&lt;")}</td>',
  ],
  // Replacing everywhere made a value of each formula that was filled down, and failed at the cells that an array fills.
  [
    "@univerjs/sheets-find-replace/lib/es/index.js",
    "if (!!(rawData === null || rawData === void 0 ? void 0 : rawData.f)) {",
    "if (rawData?.f || rawData?.si) {",
  ],
  [
    "@univerjs/sheets-find-replace/lib/es/index.js",
    "} else if (!rawData) {",
    "} else if ((rawData?.v ?? rawData?.p ?? null) === null) {",
  ],
];
