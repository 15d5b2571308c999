import { Redaction } from '../../../../../../base/node/redaction';

const LOG_LINE_LIMIT = 2000;
export const LOG_TAIL_LIMIT = 200;
const MOST_PENDING = 28_672;

/** Makes lines of one stream of a server, and keeps no more of a line than its log needs. */
export class LogStream {
  private readonly decoder = new TextDecoder();
  private pending = '';
  /** The rest of a line that was too long. */
  private isDiscarding = false;
  private hasEnded = false;

  /** The lines that the bytes have completed. `longest` is the length of the longest secret. */
  push(chunk: Uint8Array, longest: number): string[] {
    return this.hasEnded ? [] : this.split(this.decoder.decode(chunk, { stream: true }), longest);
  }

  /** What was left, once there will be no more. */
  end(longest: number): string[] {
    if (this.hasEnded) return [];
    this.hasEnded = true;
    const lines = this.split(this.decoder.decode(), longest);
    return this.pending ? [...lines, this.pending] : lines;
  }

  private split(text: string, longest: number): string[] {
    const most = Math.min(MOST_PENDING, LOG_LINE_LIMIT + Math.max(0, longest - 1));
    const lines: string[] = [];
    const parts = text.split('\n');
    parts.forEach((part, place) => {
      if (!this.isDiscarding) {
        const line = this.pending + part;
        this.pending = line.slice(0, most);
        if (line.length > most) {
          lines.push(this.pending);
          this.pending = '';
          this.isDiscarding = true;
        }
      }
      if (place === parts.length - 1) return;
      if (!this.isDiscarding) lines.push(this.pending.replace(/\r$/, ''));
      this.pending = '';
      this.isDiscarding = false;
    });
    return lines;
  }
}

/** Makes lines for users and agents of what servers say: no secret of their workspace is in them. */
export class PreviewLogs {
  private readonly redactions = new Map<string, Redaction>();

  /** Of one workspace, or of all. */
  clear(workspaceId?: string): void {
    if (workspaceId === undefined) this.redactions.clear();
    else this.redactions.delete(workspaceId);
  }

  /** Fails for values that can't be taken out of lines; the former ones then stay. */
  setSensitiveValues(workspaceId: string, values: readonly string[]): void {
    this.redactions.set(workspaceId, new Redaction(values));
  }

  registerSensitiveValues(workspaceId: string, values: readonly string[]): void {
    const held = this.redactions.get(workspaceId)?.secrets ?? [];
    this.setSensitiveValues(workspaceId, [...held, ...values]);
  }

  longestSecret = (workspaceId: string): number => this.redactions.get(workspaceId)?.longest ?? 0;

  format(workspaceId: string, texts: readonly string[]): string[] {
    const lines = texts.flatMap((text) => text.split(/\r?\n/)).filter((line) => line !== '');
    const redaction = this.redactions.get(workspaceId) ?? new Redaction([]);
    return redaction.redact(lines, LOG_LINE_LIMIT);
  }
}
