/**
 * The styles of the overlay. The application's style sheets aren't available in guest pages, so its colors are
 * repeated here.
 */
export const OVERLAY_STYLES = `
:host {
  all: initial !important;
  position: fixed !important;
  inset: 0 !important;
  z-index: 2147483647 !important;
  pointer-events: none !important;
  --accent: #4e61d0;
  --popover: #ffffff;
  --foreground: #1b1c22;
  --muted: #555762;
  --hover: rgb(27 28 52 / 4.5%);
  --primary: #1f2027;
  --primary-hover: #3a3c46;
  --primary-foreground: #ffffff;
  --error: #a8262f;
  --fill: 10%;
  --shadow: 0 0 0 1px rgb(20 21 40 / 9%), 0 2px 4px rgb(20 21 40 / 4%),
    0 10px 28px -6px rgb(20 21 40 / 16%);
  color-scheme: light;
}
:host([data-theme='dark']) {
  --accent: #8393ee;
  --popover: #22232a;
  --foreground: #ebebf0;
  --muted: #a6a8b5;
  --hover: rgb(230 232 250 / 9%);
  --primary: #ebebf0;
  --primary-hover: #ffffff;
  --primary-foreground: #17181d;
  --error: #f39a9f;
  --fill: 18%;
  --shadow: 0 0 0 1px rgb(230 232 250 / 11%), 0 2px 4px rgb(0 0 0 / 24%),
    0 10px 28px -6px rgb(0 0 0 / 52%);
  color-scheme: dark;
}
* { box-sizing: border-box; }
[hidden] { display: none !important; }
.mark, .hover, .preview {
  position: fixed;
  top: 0;
  left: 0;
  border: 2px solid var(--accent);
  border-radius: 4px;
  background: color-mix(in srgb, var(--accent) var(--fill), transparent);
  pointer-events: none;
}
.hover { background: color-mix(in srgb, var(--accent) 5%, transparent); }
.preview { border: 1px dashed var(--accent); }
button, textarea { margin: 0; border: 0; background: none; color: inherit; font: inherit; }
button { padding: 0; cursor: pointer; }
button:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
.pin {
  position: absolute;
  top: 0;
  left: 0;
  display: grid;
  place-items: center;
  width: 20px;
  height: 20px;
  border-radius: 50%;
  background: #4e61d0;
  color: #ffffff;
  font: 600 11px/1 system-ui, sans-serif;
  pointer-events: auto;
  transition: scale 120ms;
}
.pin:is(:hover, :focus-visible) {
  outline: 2px solid color-mix(in srgb, var(--accent) 45%, transparent);
  scale: 1.1;
}
.card {
  position: fixed;
  top: 0;
  left: 0;
  max-width: calc(100vw - 24px);
  padding: 6px;
  border-radius: 12px;
  background: color-mix(in srgb, var(--popover) 94%, transparent);
  box-shadow: var(--shadow);
  backdrop-filter: blur(16px);
  color: var(--foreground);
  font: 13px/20px system-ui, sans-serif;
  pointer-events: auto;
}
.note {
  position: fixed;
  max-width: 260px;
  padding: 8px 12px;
  border-radius: 8px;
  background: var(--popover);
  box-shadow: var(--shadow);
  color: var(--foreground);
  font: 13px/20px system-ui, sans-serif;
}
header { display: flex; align-items: center; padding-left: 8px; color: var(--muted); font-size: 12px; }
header span {
  flex: 1;
  overflow: hidden;
  min-width: 0;
  text-overflow: ellipsis;
  white-space: nowrap;
}
header button { display: grid; place-items: center; width: 24px; height: 24px; border-radius: 6px; }
header button:hover { background: var(--hover); }
header .delete { color: var(--error); }
svg {
  width: 14px;
  height: 14px;
  fill: none;
  stroke: currentcolor;
  stroke-width: 2;
  stroke-linecap: round;
  stroke-linejoin: round;
}
p {
  overflow: auto;
  max-height: 160px;
  margin: 0;
  padding: 4px 8px 8px;
  overflow-wrap: anywhere;
  white-space: pre-wrap;
}
p.empty, p.gone { color: var(--muted); }
.editor { display: flex; align-items: end; gap: 6px; }
textarea {
  flex: 1;
  min-width: 0;
  min-height: 38px;
  max-height: 112px;
  padding: 8px;
  outline: none;
  resize: none;
  field-sizing: content;
}
textarea::placeholder { color: var(--muted); opacity: 1; }
.send {
  display: grid;
  flex: none;
  place-items: center;
  width: 28px;
  height: 28px;
  margin-bottom: 3px;
  border-radius: 8px;
  background: var(--primary);
  color: var(--primary-foreground);
}
.send:hover { background: var(--primary-hover); }
.send svg { width: 16px; height: 16px; }
.shaking { animation: shake 280ms; }
@keyframes shake {
  25% { translate: -7px; }
  50% { translate: 6px; }
  75% { translate: -3px; }
}
@media (prefers-reduced-motion: reduce) {
  .pin { transition: none; }
  .shaking { animation: pulse 180ms; }
  @keyframes pulse {
    50% { outline: 3px solid var(--accent); }
  }
}
`;
