import {
  Check,
  ChevronDown,
  ChevronUp,
  CircleAlert,
  Code,
  Copy,
  Eye,
  ImageDown,
  LoaderCircle,
  Maximize2,
} from "lucide-react";
import { useState } from "react";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { drawnBlockTexts } from "../../shell/i18n/texts/drawnBlocks.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { useCopy } from "../../shell/ui/useCopy.ts";
import { CollapsibleCodeBlock } from "../code/CollapsibleCodeBlock.tsx";
import type { BlockRenderer } from "./BlockRenderer.ts";
import { FullScreenDrawing } from "./FullScreenDrawing.tsx";
import { saveDrawing } from "./saveDrawing.ts";
import { useOverflow } from "./useOverflow.ts";
import { useRendering } from "./useRendering.ts";

interface RenderableCodeBlockProps {
  code: string;
  renderer: BlockRenderer;
  /** `label` also begins the names of saved pictures. */
  wording: { label: string; loading: string; renderError: string };
  /** The code is still being written: only previews are shown. */
  deferFinalRender?: boolean;
}

/** A fenced block that is drawn instead of being shown as code. */
export function RenderableCodeBlock({
  code,
  renderer,
  wording,
  deferFinalRender = false,
}: RenderableCodeBlockProps) {
  const texts = useTexts(drawnBlockTexts);
  const [container, setContainer] = useState<HTMLElement | null>(null);
  const status = useRendering(renderer, code, container, deferFinalRender);
  const overflows = useOverflow(container, renderer.maxHeight);
  const [isExpanded, setExpanded] = useState(false);
  const [showsCode, setShowsCode] = useState(false);
  const [fullScreenHtml, setFullScreenHtml] = useState<string>();
  const error = typeof status === "object" ? status.error : undefined;
  const isFolded = overflows && !isExpanded;
  return (
    <div className="drawn-block" data-status={error === undefined ? status : "error"}>
      {error !== undefined && (
        <p role="alert" className="flex items-center gap-1.5 text-danger text-list" title={error}>
          <CircleAlert size={14} className="shrink-0" />
          <span className="truncate">{`${wording.renderError} ${error}`}</span>
        </p>
      )}
      <div
        hidden={error !== undefined}
        className={classNames("drawn-card", renderer.seamless && !showsCode && "is-seamless")}
      >
        <div className="drawn-bar">
          <span className="drawn-label">{wording.label}</span>
          {status === "success" && container && (
            <DrawingActions
              code={code}
              showsCode={showsCode}
              onToggleCode={() => setShowsCode(!showsCode)}
              onFullScreen={() => setFullScreenHtml(renderer.buildFullscreenHtml(code, container))}
              onSave={() => saveDrawing(wording.label, () => renderer.captureImage(code, container))}
            />
          )}
        </div>
        {status === "loading" && (
          <p role="status" className="drawn-loading">
            {wording.loading}
          </p>
        )}
        {/* The drawing is hidden, not removed: a widget would lose what the user has entered in it. */}
        <div hidden={showsCode} className="relative">
          <div className="overflow-clip" style={{ maxHeight: isFolded ? renderer.maxHeight : undefined }}>
            <div ref={setContainer} className="drawing" />
          </div>
          {overflows && (
            <div className={isFolded ? "code-fade" : "flex justify-center"}>
              <button
                type="button"
                aria-expanded={isExpanded}
                className="code-button drawn-fold"
                onClick={() => setExpanded(!isExpanded)}
              >
                {isExpanded ? <ChevronUp size={14} /> : <ChevronDown size={14} />}
                {isExpanded ? texts.collapse : texts.expand}
              </button>
            </div>
          )}
        </div>
      </div>
      {(showsCode || error !== undefined) && (
        <CollapsibleCodeBlock code={code} language={renderer.fallbackLanguage} />
      )}
      {fullScreenHtml !== undefined && (
        <FullScreenDrawing
          title={wording.label}
          html={fullScreenHtml}
          onClose={() => setFullScreenHtml(undefined)}
        />
      )}
    </div>
  );
}

interface DrawingActionsProps {
  code: string;
  showsCode: boolean;
  onToggleCode: () => void;
  onFullScreen: () => void;
  onSave: () => Promise<void>;
}

function DrawingActions({ code, showsCode, onToggleCode, onFullScreen, onSave }: DrawingActionsProps) {
  const texts = useTexts(drawnBlockTexts);
  const { copied, copy } = useCopy();
  const [isSaving, setSaving] = useState(false);
  const save = () => {
    if (isSaving) return;
    setSaving(true);
    void onSave().finally(() => setSaving(false));
  };
  return (
    <>
      <IconButton
        label={showsCode ? texts.viewPreview : texts.viewCode}
        size="icon-xs"
        onClick={onToggleCode}
      >
        {showsCode ? <Eye size={14} /> : <Code size={14} />}
      </IconButton>
      <IconButton label={copied ? texts.copied : texts.copyCode} size="icon-xs" onClick={() => copy(code)}>
        {copied ? <Check size={14} /> : <Copy size={14} />}
      </IconButton>
      <IconButton label={texts.save.action} size="icon-xs" aria-busy={isSaving} onClick={save}>
        {isSaving ? <LoaderCircle size={14} className="animate-spin" /> : <ImageDown size={14} />}
      </IconButton>
      <IconButton label={texts.fullScreen} size="icon-xs" onClick={onFullScreen}>
        <Maximize2 size={14} />
      </IconButton>
    </>
  );
}
