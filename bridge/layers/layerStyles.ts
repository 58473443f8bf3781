/** The page's CSS variables (`--tavo-…`) also hold inside the shadow root, so the layers follow its theme. */
export const layerStyles = `
:host { display: contents; }
* { box-sizing: border-box; }
[hidden] { display: none !important; }

iframe {
  position: fixed;
  z-index: calc(var(--tavo-layer-dialog, 40) - 1);
  border: 0;
  filter: drop-shadow(var(--tavo-shadow-menu));
}

.stage {
  position: fixed;
  z-index: calc(var(--tavo-layer-dialog, 40) - 2);
  overflow: clip;
  border-radius: var(--tavo-view-corners, 0);
}
.screen { position: absolute; inset: 0; user-select: none; }
canvas { position: absolute; left: 0; top: 0; pointer-events: none; }
.keyboard, .picker {
  position: absolute;
  margin: 0;
  padding: 0;
  border: 0;
  opacity: 0;
  pointer-events: none;
}
.keyboard { left: 0; top: 0; width: 1px; height: 20px; resize: none; overflow: hidden; white-space: pre; }

.question {
  position: absolute;
  inset: 0;
  display: flex;
  align-items: flex-start;
  justify-content: center;
  padding: 16px;
  background: var(--tavo-scrim);
  outline: 0;
  color: var(--tavo-text-primary);
  font-size: 13px;
  line-height: 1.5;
}
form {
  display: flex;
  flex-direction: column;
  gap: 10px;
  width: 380px;
  max-width: 100%;
  max-height: 100%;
  padding: 20px;
  border: 1px solid var(--tavo-border);
  border-radius: 14px;
  background: var(--tavo-card);
  box-shadow: var(--tavo-shadow-dialog);
}
h2, p { margin: 0; overflow-wrap: anywhere; }
h2 { font-size: 15px; font-weight: 600; }
p { overflow-y: auto; color: var(--tavo-text-secondary); white-space: pre-wrap; }
label { display: grid; gap: 4px; color: var(--tavo-text-secondary); }
form input {
  height: 36px;
  min-width: 0;
  flex-shrink: 0;
  padding: 0 12px;
  border: 1px solid var(--tavo-border-strong);
  border-radius: 10px;
  background: var(--tavo-card);
  color: var(--tavo-text-primary);
  font: inherit;
  font-size: 14px;
}
footer { display: flex; justify-content: flex-end; gap: 8px; margin-top: 8px; }
button {
  height: 32px;
  padding: 0 14px;
  border: 0;
  border-radius: 8px;
  background: none;
  color: var(--tavo-text-secondary);
  font: inherit;
  font-weight: 500;
  cursor: pointer;
}
button:hover { background: var(--tavo-hover); }
button[type="submit"] { background: var(--tavo-accent); color: var(--tavo-on-accent); }
button[type="submit"]:hover { background: var(--tavo-accent-hover); }
form :focus-visible { outline: 2px solid var(--tavo-accent); outline-offset: 2px; }
form input:focus-visible { outline-offset: 0; }
`;
