/** What the window's page tells the main process about its own troubles. */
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

/** Browsers report these as errors although nothing is wrong: the next frame delivers the rest. */
export const BENIGN_RENDERER_DIAGNOSTIC_PATTERNS = [
  /^ResizeObserver loop completed with undelivered notifications\.?$/i,
  /^ResizeObserver loop limit exceeded\.?$/i,
];

export function isBenignRendererDiagnosticMessage(message: string): boolean {
  return BENIGN_RENDERER_DIAGNOSTIC_PATTERNS.some((pattern) => pattern.test(message.trim()));
}
