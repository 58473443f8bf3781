import { defineTexts } from "../language.ts";

export const spreadsheetTexts = defineTexts(
  {
    save: "保存",
    saving: "保存中",
    saved: "已保存",
    whatIsSaved: "保存时写入数值和公式；格式、图表、批注等保持文件原样。",
    tooLargeToSave: "此工作簿过大，在这里只能查看",
    tooLargeToRead: "此工作簿解压后过大，无法在这里打开",
    othersNotSaved: "格式等更改没有保存",
    othersNotSavedMessage: "这里只保存数值和公式。要更改格式、列宽、规则或批注，请用默认应用打开。",
    refused: {
      structure: "这里不能增删或移动行、列和工作表",
      structureMessage: "合并单元格、重命名工作表和定义名称也一样：文件中的格式、公式和图表会因此错位。",
      arrayFormula: "这些单元格属于一个数组公式，不能单独更改",
      table: "表格的标题行和汇总行不能在这里更改",
    },
  },
  {
    save: "Save",
    saving: "Saving",
    saved: "Saved",
    whatIsSaved:
      "Saving writes values and formulas. Formats, charts and comments stay as they are in the file.",
    tooLargeToSave: "This workbook is too large to be edited here",
    tooLargeToRead: "This workbook is too large to be opened here",
    othersNotSaved: "Formats and the like were not saved",
    othersNotSavedMessage:
      "Only values and formulas are saved here. To change formats, widths, rules or notes, use the default app.",
    refused: {
      structure: "Rows, columns and sheets cannot be added, removed or moved here",
      structureMessage:
        "Nor can cells be merged, sheets renamed or names defined: formats, formulas and charts of the file would end up in the wrong place.",
      arrayFormula: "These cells belong to one array formula and cannot be changed one by one",
      table: "The header and the totals of a table cannot be changed here",
    },
  },
);
