/** A problem in the window's page that is reported to the main process. */
export type RendererDiagnosticEvent =
  | {
      kind: 'window-error';
      message: string;
      stack?: string;
      source?: string;
      line?: number;
      column?: number;
    }
  | { kind: 'unhandled-rejection'; message: string; stack?: string; details?: string }
  | { kind: 'long-task'; durationMs: number; startTimeMs: number };

/** Harmless errors that browsers report when the size of an element changes too often in one frame. */
export const BENIGN_RENDERER_DIAGNOSTIC_PATTERNS = [
  /^ResizeObserver loop completed with undelivered notifications\.?$/i,
  /^ResizeObserver loop limit exceeded\.?$/i,
];

export function isBenignRendererDiagnosticMessage(message: string): boolean {
  return BENIGN_RENDERER_DIAGNOSTIC_PATTERNS.some((pattern) => pattern.test(message.trim()));
}
