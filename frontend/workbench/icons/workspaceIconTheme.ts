import audio from "material-icon-theme/icons/audio.svg?inline";
import console from "material-icon-theme/icons/console.svg?inline";
import cpp from "material-icon-theme/icons/cpp.svg?inline";
import csharp from "material-icon-theme/icons/csharp.svg?inline";
import css from "material-icon-theme/icons/css.svg?inline";
import database from "material-icon-theme/icons/database.svg?inline";
import docker from "material-icon-theme/icons/docker.svg?inline";
import document from "material-icon-theme/icons/document.svg?inline";
import go from "material-icon-theme/icons/go.svg?inline";
import graphql from "material-icon-theme/icons/graphql.svg?inline";
import html from "material-icon-theme/icons/html.svg?inline";
import image from "material-icon-theme/icons/image.svg?inline";
import java from "material-icon-theme/icons/java.svg?inline";
import javascript from "material-icon-theme/icons/javascript.svg?inline";
import json from "material-icon-theme/icons/json.svg?inline";
import lock from "material-icon-theme/icons/lock.svg?inline";
import markdown from "material-icon-theme/icons/markdown.svg?inline";
import nodejs from "material-icon-theme/icons/nodejs.svg?inline";
import pdf from "material-icon-theme/icons/pdf.svg?inline";
import powerpoint from "material-icon-theme/icons/powerpoint.svg?inline";
import powershell from "material-icon-theme/icons/powershell.svg?inline";
import python from "material-icon-theme/icons/python.svg?inline";
import react from "material-icon-theme/icons/react.svg?inline";
import reactTs from "material-icon-theme/icons/react_ts.svg?inline";
import rust from "material-icon-theme/icons/rust.svg?inline";
import sass from "material-icon-theme/icons/sass.svg?inline";
import svelte from "material-icon-theme/icons/svelte.svg?inline";
import table from "material-icon-theme/icons/table.svg?inline";
import toml from "material-icon-theme/icons/toml.svg?inline";
import tsconfig from "material-icon-theme/icons/tsconfig.svg?inline";
import tune from "material-icon-theme/icons/tune.svg?inline";
import typescript from "material-icon-theme/icons/typescript.svg?inline";
import video from "material-icon-theme/icons/video.svg?inline";
import vue from "material-icon-theme/icons/vue.svg?inline";
import word from "material-icon-theme/icons/word.svg?inline";
import xml from "material-icon-theme/icons/xml.svg?inline";
import yaml from "material-icon-theme/icons/yaml.svg?inline";
import zip from "material-icon-theme/icons/zip.svg?inline";

const BY_NAME = byKey([
  [docker, "dockerfile"],
  [nodejs, "package.json package-lock.json npm-shrinkwrap.json .npmrc"],
  [tsconfig, "tsconfig.json jsconfig.json"],
  [tune, ".env .gitignore .gitattributes .editorconfig"],
]);

const BY_EXTENSION = byKey([
  [reactTs, "tsx"],
  [react, "jsx"],
  [typescript, "ts mts cts"],
  [javascript, "js mjs cjs"],
  [json, "json jsonc"],
  [html, "html htm"],
  [css, "css"],
  [sass, "scss sass"],
  [vue, "vue"],
  [svelte, "svelte"],
  [markdown, "md mdx"],
  [python, "py pyw"],
  [java, "java"],
  [go, "go"],
  [rust, "rs"],
  [cpp, "cpp cc cxx c h hpp"],
  [csharp, "cs"],
  [graphql, "graphql gql"],
  [yaml, "yaml yml"],
  [toml, "toml"],
  [xml, "xml"],
  [powershell, "ps1"],
  [console, "sh bash zsh"],
  [database, "sql db sqlite"],
  [image, "png jpg jpeg gif svg webp ico"],
  [video, "mp4 mov webm mkv"],
  [audio, "mp3 wav flac ogg"],
  [pdf, "pdf"],
  [word, "doc docx"],
  [powerpoint, "ppt pptx"],
  [table, "xls xlsx csv tsv"],
  [zip, "zip 7z rar tar gz"],
  [lock, "lock"],
  [document, "txt log"],
]);

function byKey(rows: [picture: string, keys: string][]): Map<string, string> {
  return new Map(rows.flatMap(([picture, keys]) => keys.split(" ").map((key) => [key, picture])));
}

/** A coloured picture for each type of file. */
export const workspaceIconTheme = {
  /** Takes a base name, and always has a picture for it. */
  resolveFile(fileName: string): string {
    const name = fileName.toLocaleLowerCase();
    const extension = name.includes(".") ? name.slice(name.lastIndexOf(".") + 1) : "";
    return BY_NAME.get(name) ?? BY_EXTENSION.get(extension) ?? document;
  },
};
