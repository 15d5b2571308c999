import { Redaction } from '../../../../../../base/node/redaction';

const LOG_LINE_LIMIT = 2000;
export const LOG_TAIL_LIMIT = 200;
const MAX_PENDING = 28_672;

/** Splits one output stream of a server into lines, and truncates lines that are too long for the log. */
export class LogStream {
  private readonly decoder = new TextDecoder();
  private pending = '';
  /** Whether the rest of a truncated line is being skipped. */
  private isDiscarding = false;
  private hasEnded = false;

  /**
   * Returns the lines that this chunk completes. Truncated lines keep up to `longestSecret` characters more than the
   * log's limit. Otherwise, a secret at the limit could be cut in half, and wouldn't be recognized and removed.
   */
  push(chunk: Uint8Array, longestSecret: number): string[] {
    return this.hasEnded
      ? []
      : this.split(this.decoder.decode(chunk, { stream: true }), longestSecret);
  }

  end(longestSecret: number): string[] {
    if (this.hasEnded) return [];
    this.hasEnded = true;
    const lines = this.split(this.decoder.decode(), longestSecret);
    return this.pending ? [...lines, this.pending] : lines;
  }

  private split(text: string, longestSecret: number): string[] {
    const maxLength = Math.min(MAX_PENDING, LOG_LINE_LIMIT + Math.max(0, longestSecret - 1));
    const lines: string[] = [];
    const parts = text.split('\n');
    parts.forEach((part, index) => {
      if (!this.isDiscarding) {
        const line = this.pending + part;
        this.pending = line.slice(0, maxLength);
        if (line.length > maxLength) {
          lines.push(this.pending);
          this.pending = '';
          this.isDiscarding = true;
        }
      }
      if (index === parts.length - 1) return;
      if (!this.isDiscarding) lines.push(this.pending.replace(/\r$/, ''));
      this.pending = '';
      this.isDiscarding = false;
    });
    return lines;
  }
}

/** Formats the output of development servers for users and agents, and redacts the secrets in it. */
export class PreviewLogs {
  private readonly redactions = new Map<string, Redaction>();

  /** Forgets the secrets of one workspace, or of all workspaces. */
  clear(workspaceId?: string): void {
    if (workspaceId === undefined) this.redactions.clear();
    else this.redactions.delete(workspaceId);
  }

  /**
   * Sets the values to redact from the preview's output. Throws, and keeps the previous values, if one can't be
   * redacted.
   */
  setSensitiveValues(workspaceId: string, values: readonly string[]): void {
    this.redactions.set(workspaceId, new Redaction(values));
  }

  registerSensitiveValues(workspaceId: string, values: readonly string[]): void {
    const current = this.redactions.get(workspaceId)?.secrets ?? [];
    this.setSensitiveValues(workspaceId, [...current, ...values]);
  }

  longestSecret = (workspaceId: string): number =>
    this.redactions.get(workspaceId)?.longestFormLength ?? 0;

  format(workspaceId: string, texts: readonly string[]): string[] {
    const lines = texts.flatMap((text) => text.split(/\r?\n/)).filter((line) => line !== '');
    const redaction = this.redactions.get(workspaceId) ?? new Redaction([]);
    return redaction.redact(lines, LOG_LINE_LIMIT);
  }
}
