/*
 * Gets the text of a web page or a chosen HTML file, lets the user correct it, and imports it.
 * `useParsing` reads the HTML and has it split into sections, with or without the model, then
 * hands over either a result or an error. The result fills the editable title and sections, and
 * from there `importText` sends it to the store under the control of `useSubmission`. Parsing and
 * importing share one error line. A chosen file is parsed as soon as the dialog appears, whereas
 * an address waits for a button or Enter.
 */
import { FileCode2, LoaderCircle, Sparkles, TextQuote } from "lucide-react";
import { useEffect, useEffectEvent, useId, useRef, useState } from "react";
import { leaveForms, useUnsavedEdits } from "../../settings/views/unsavedEdits.ts";
import { format, useI18n, useTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { Dialog } from "../../shell/ui/Dialog.tsx";
import { FieldLabel } from "../../shell/ui/FieldLabel.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";
import { useSubmission } from "../useSubmission.ts";
import { importText } from "./importText.ts";
import { SectionFields } from "./SectionFields.tsx";
import {
  fetchWebContent,
  type ParsedWebContent,
  parseContentDirect,
  parseContentWithLLM,
  readHtmlFile,
} from "./urlParser.ts";

/**
 * A parse that succeeded; errors go to the error line and never become a `Result`.
 */
type Result = Exclude<ParsedWebContent, { mode: "error" }>;

/** Reads a web page, or the HTML file that the user has chosen, and adds its text to the selected knowledge base. */
export default function UrlParseDialog() {
  const { t } = useI18n();
  const texts = useTexts(cloudKnowledgeTexts).urlParse;
  const id = useId();
  const htmlFile = useKnowledgeBaseStore(({ urlParseHtmlFile }) => urlParseHtmlFile);
  const [address, setAddress] = useState("");
  // `parsed` keeps what the parser delivered, and `result` is the copy that the user edits. A
  // failed parse touches neither, so an earlier result stays on screen beside the error.
  const [parsed, setParsed] = useState<Result>();
  const [result, setResult] = useState<Result>();
  const onClose = () => useKnowledgeBaseStore.getState().setShowUrlParseDialog(false);
  const { isBusy, error, setError, submit } = useSubmission(onClose);
  const showParsed = (content: Result) => {
    setParsed(content);
    setResult(content);
  };
  const { status, parse } = useParsing(showParsed, setError);
  // Compares by identity: `showParsed` puts the same object into both states, and each edit makes
  // a new one. Typing a change and then undoing it by hand therefore still counts as an edit.
  useUnsavedEdits(id, result !== parsed);
  const leave = () => void leaveForms(onClose, id);

  const parseAddress = (withModel: boolean) => {
    const typed = address.trim();
    // Enter reaches this function without passing the disabled buttons, so a running parse has to
    // be checked for here as well.
    if (!typed || status) return;
    const url = /^https?:\/\//i.test(typed) ? typed : `https://${typed}`;
    void parse(texts.statusFetching, () => fetchPage(url), withModel, url);
  };
  // As an effect event it sees the current texts without being a dependency, so a change of
  // language does not parse the file again. A file is always given to the model and has no source
  // address.
  const parseFile = useEffectEvent((file: File) => {
    void parse(texts.statusReadingFile, () => readHtmlFile(file), true);
  });
  useEffect(() => {
    if (htmlFile) parseFile(htmlFile);
  }, [htmlFile]);

  // An import needs a title and at least one section that is not blank.
  const canImport = result?.title.trim() && result.texts.some((text) => text.trim());
  return (
    <Dialog
      open
      title={texts.title}
      description={texts.description}
      className="w-170"
      onClose={leave}
      footer={
        <>
          <Button variant="ghost" onClick={leave}>
            {t.common.cancel}
          </Button>
          <Button
            disabled={isBusy || !canImport || status !== undefined}
            onClick={() => {
              if (!result) return;
              // Emptying a section is how the user leaves it out: ["a", " ", "b"] is imported as
              // ["a", "b"].
              const sections = result.texts.filter((text) => text.trim());
              void submit(() =>
                importText(texts.uploadFailed, result.title.trim(), sections, result.sourceUrl),
              );
            }}
          >
            {isBusy && <LoaderCircle size={14} className="animate-spin" />}
            {isBusy ? texts.importing : texts.import}
          </Button>
        </>
      }
    >
      <div className="space-y-4 pt-1">
        {htmlFile ? (
          <p className="flex items-center gap-2 rounded-card bg-sunken px-3 py-2 text-list">
            <FileCode2 size={16} className="shrink-0 text-muted" />
            <span title={htmlFile.name} className="truncate">
              {htmlFile.name}
            </span>
          </p>
        ) : (
          <div>
            <FieldLabel htmlFor={`${id}address`}>{texts.addressLabel}</FieldLabel>
            <Input
              id={`${id}address`}
              autoFocus
              inputMode="url"
              value={address}
              placeholder="https://..."
              onChange={({ target }) => setAddress(target.value)}
              onKeyDown={({ key, nativeEvent }) => {
                // While an input method is composing, Enter confirms the suggested characters and
                // must not start a parse.
                if (key === "Enter" && !nativeEvent.isComposing) parseAddress(true);
              }}
            />
            <div className="mt-2 flex flex-wrap gap-2">
              <Button
                variant={result ? "outline" : "default"}
                title={texts.parseHint}
                disabled={!address.trim() || status !== undefined}
                onClick={() => parseAddress(true)}
              >
                <Sparkles size={14} />
                {texts.parse}
              </Button>
              <Button
                variant="outline"
                title={texts.extractHint}
                disabled={!address.trim() || status !== undefined}
                onClick={() => parseAddress(false)}
              >
                <TextQuote size={14} />
                {texts.extract}
              </Button>
            </div>
          </div>
        )}
        {status && (
          <p role="status" className="flex items-center gap-2 text-list text-secondary">
            <LoaderCircle size={14} className="shrink-0 animate-spin text-accent" />
            {status}
          </p>
        )}
        {error && (
          <p
            role="alert"
            // The user may have scrolled down to the last section, where he would not see the error.
            ref={(line) => line?.scrollIntoView({ block: "nearest" })}
            className="wrap-anywhere select-text text-danger text-list"
          >
            {error}
          </p>
        )}
        {result && !status && (
          <>
            <div>
              <FieldLabel htmlFor={`${id}title`} isRequired>
                {texts.titleLabel}
              </FieldLabel>
              <Input
                id={`${id}title`}
                value={result.title}
                onChange={({ target }) => setResult({ ...result, title: target.value })}
              />
            </div>
            <p className="text-muted text-note">
              <span className="mr-2 rounded-badge bg-hover px-1.5 py-0.5 text-secondary">
                {texts.modes[result.mode]}
              </span>
              {format(texts.sections, { count: result.texts.length })}
            </p>
            <SectionFields
              sections={result.texts}
              onChange={(sections) => setResult({ ...result, texts: sections })}
            />
          </>
        )}
      </div>
    </Dialog>
  );
}

/**
 * Turns an error result into a rejection, so that `parse` can treat a page and a file alike:
 * `readHtmlFile` also rejects when it fails.
 */
async function fetchPage(url: string): Promise<string> {
  const { content, error } = await fetchWebContent(url);
  if (error !== undefined) throw new Error(error);
  return content;
}

/** `status` tells the user what is being done; undefined when nothing is. Closing the dialog also stops the model. */
function useParsing(onResult: (result: Result) => void, onError: (error: string | undefined) => void) {
  const texts = useTexts(cloudKnowledgeTexts).urlParse;
  const [status, setStatus] = useState<string>();
  // The controller of the most recent parse. It is a ref because changing it must not render anew,
  // and the cleanup has to see the current one.
  const latest = useRef<AbortController>(undefined);
  useEffect(() => () => latest.current?.abort(), []);
  const parse = async (
    firstStatus: string,
    read: () => Promise<string>,
    withModel: boolean,
    sourceUrl?: string,
  ) => {
    // Only one parse may be current. Each has its own signal, kept in a local constant, so that an
    // older run can still tell that it was replaced after `latest` has moved on.
    latest.current?.abort();
    latest.current = new AbortController();
    const { signal } = latest.current;
    onError(undefined);
    setStatus(firstStatus);
    // The second handler receives only failures of `read`. What goes wrong with the model is
    // handled in `parseContentWithLLM`, which falls back to the page's own paragraphs.
    const outcome = await read().then(
      (html) => {
        if (!html) return { mode: "error" as const, error: texts.errorWebUnreachable };
        // A replaced run must not overwrite the status of its successor.
        if (!signal.aborted) setStatus(withModel ? texts.statusAiParsing : texts.statusExtracting);
        return withModel ? parseContentWithLLM(html, sourceUrl, signal) : parseContentDirect(html, sourceUrl);
      },
      (failure: Error) => ({ mode: "error" as const, error: failure.message }),
    );
    // This check is needed even though the model call was aborted: `parseContentWithLLM` answers
    // an abort with a fallback result, which would otherwise appear in place of the newer one.
    if (signal.aborted) return;
    setStatus(undefined);
    // An error with an empty message gets a general text, since an empty string would show nothing
    // at all.
    if (outcome.mode === "error") onError(outcome.error || texts.errorParseFailed);
    else onResult(outcome);
  };
  return { status, parse };
}
