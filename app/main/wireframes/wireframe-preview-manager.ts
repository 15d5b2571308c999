/*
 * Loads wireframe HTML and displays each preview in its own overlay view, which gets the HTML from
 * memory through a custom scheme. `open` takes a token for its call, reads the wireframe and hands
 * the HTML to `show`, which reuses the preview's record or creates one. The scheme handler reads
 * the HTML and load ID from this shared record at each request, so `load` sets both before it
 * navigates. `close` removes the record, runs its clean-ups and invalidates an `open` that is
 * still running.
 */
import { createHash, randomUUID } from 'node:crypto';
import { CleanUps } from '../../../base/common/clean-ups';
import { getErrorMessage } from '../../../base/common/message-of';
import type {
  WireframePreviewBounds,
  WireframePreviewDescription,
  WireframePreviewRequest,
} from '../../shared/channels/wireframe-preview';
import type { IpcResult } from '../../shared/ipc-result';
import type { OverlayView, SchemeAnswer, ShellSessions, ShellWindow } from '../../shell';
import type { LoadWireframe } from './load-wireframe';
import { SCHEME } from './wireframe-scheme';

const MAX_HTML_BYTES = 2 * 1024 * 1024;
/**
 * `default-src` doesn't cover `base-uri` and `form-action`, so these two need their own entries.
 */
const CSP = [
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src 'unsafe-inline'",
  "img-src 'self' data:",
  "font-src 'none'",
  "connect-src 'none'",
  "media-src 'none'",
  "object-src 'none'",
  "frame-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');
const HIDDEN: WireframePreviewBounds = { x: 0, y: 0, width: 0, height: 0, visible: false };
const REPLACED = 'The wireframe preview was closed or reopened while it was loading.';

interface WireframePreviewRecord {
  view: OverlayView;
  /**
   * Null until `setBounds` is called. A record that replaces a failed one takes over its bounds.
   */
  bounds: WireframePreviewBounds | null;
  /** The ID of the current document. The document's URL contains this ID, so each new document has a different URL. */
  loadId: string;
  html: string;
  cleanUps: CleanUps;
}

export interface WireframePreviewOptions {
  sessions: Pick<ShellSessions, 'fromPartition'>;
  getMainWindow: () => ShellWindow | null;
  loadWireframe: LoadWireframe;
}

/**
 * Including `://` keeps longer scheme names that begin the same way from matching.
 */
const isOwnAddress = (url: string) => url.startsWith(`${SCHEME}://`);
const trimText = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/**
 * Shows wireframes in front of the window's page. Each one has an isolated page, because agents write the HTML and
 * scripts, which must not reach the window or the network.
 */
export class WireframePreviewManager {
  private readonly records = new Map<string, WireframePreviewRecord>();
  /** For each preview, the latest call of `open`, until this call has finished. */
  private readonly openings = new Map<string, symbol>();

  constructor(private readonly options: WireframePreviewOptions) {}

  /**
   * Failures are returned as a result instead of being thrown, including the one for a call that
   * was replaced.
   */
  async open(request: WireframePreviewRequest): Promise<IpcResult<WireframePreviewDescription>> {
    const previewId = trimText(request?.previewId);
    if (!previewId || !trimText(request.projectPath)) {
      return { success: false, error: 'previewId and projectPath are required.' };
    }
    // Symbols are unique even if their descriptions are equal, so two calls for the same preview
    // have different tokens.
    const opening = Symbol(previewId);
    this.openings.set(previewId, opening);
    // Throws if a later `open` has stored its own token or `close` has deleted this one.
    const assertCurrent = () => {
      if (this.openings.get(previewId) !== opening) throw new Error(REPLACED);
    };
    try {
      const result = await this.options.loadWireframe(request);
      // Checked before the result is used, so that an outdated call neither reports its own read
      // error nor changes the view.
      assertCurrent();
      if (!result.success) throw new Error(result.error || 'Wireframe preview read failed.');
      const { html, title, revision, contentHash } = result;
      if (!html) throw new Error('Wireframe preview read returned no HTML.');
      // Counts UTF-8 bytes, not characters: "é" counts as 2.
      if (Buffer.byteLength(html) > MAX_HTML_BYTES) {
        throw new Error('Wireframe artifact exceeds the 2 MiB limit.');
      }
      await this.show(previewId, html, assertCurrent);
      const hash = contentHash || createHash('sha256').update(html).digest('hex');
      return { success: true, title, revision, contentHash: hash };
    } catch (error) {
      return {
        success: false,
        error: getErrorMessage(error) || 'Failed to open wireframe preview.',
      };
    } finally {
      // Deleting the token of a newer call would make that call fail as replaced.
      if (this.openings.get(previewId) === opening) this.openings.delete(previewId);
    }
  }

  setBounds(previewId: string, bounds: WireframePreviewBounds): void {
    const record = this.records.get(previewId);
    // Bounds that arrive before the record exists are dropped.
    if (!record) return;
    record.bounds = bounds;
    applyBounds(record);
  }

  close(previewId: string): void {
    this.openings.delete(previewId);
    const record = this.records.get(previewId);
    // Removed before the clean-ups run, so that a nested `close` finds nothing to clean up again.
    this.records.delete(previewId);
    record?.cleanUps.run();
  }

  dispose(): void {
    // The IDs are copied first because `close` deletes from both maps. An ID in both is closed
    // twice, and the second call finds nothing.
    for (const previewId of [...this.openings.keys(), ...this.records.keys()]) {
      this.close(previewId);
    }
  }

  /**
   * Loads into the existing view if there is one. If that fails, it tries once more with a new
   * view; the failure of a new view goes to `open`.
   */
  private async show(previewId: string, html: string, check: () => void): Promise<void> {
    const existing = this.records.get(previewId);
    const record = existing ?? this.createRecord(previewId, null);
    try {
      await load(record, html);
    } catch (error) {
      // A newer `open` or a `close` can be the reason for the failure. Without this check, the
      // outdated call would replace a record that the newer call uses.
      check();
      if (!existing) throw error;
      // Calling `close` here would also delete the token of the running `open`, and the last check
      // would then fail.
      this.records.delete(previewId);
      existing.cleanUps.run();
      await load(this.createRecord(previewId, existing.bounds), html);
    }
    check();
  }

  private createRecord(
    previewId: string,
    bounds: WireframePreviewBounds | null,
  ): WireframePreviewRecord {
    const window = this.options.getMainWindow();
    if (!window) throw new Error('Wireframe previews need an open window.');
    // Creates a separate browser session, which allows neither permissions nor downloads by default.
    const session = this.options.sessions.fromPartition(`wireframe-preview-${randomUUID()}`);
    // The rules are set before the view exists, so that no page loads without them.
    session.blockNetwork();
    session.decideRequests((url) => isOwnAddress(url) || /^data:image\//i.test(url));
    const view = window.addView(session);
    const cleanUps = new CleanUps();
    // The scheme handler keeps this object and sees later changes to it. While `loadId` is empty,
    // it answers with 404.
    const record = { view, bounds, loadId: '', html: '', cleanUps };
    const close = () => this.close(previewId);
    cleanUps.add(
      () => view.close(),
      view.onNavigation(isOwnAddress),
      session.handleScheme(SCHEME, ({ url }) => respondToRequest(url, record)),
      window.on('closed', close),
      window.contents.on('navigated', ({ isSameDocument }) => {
        // Navigation within the same document, such as a changed hash, keeps the preview open.
        if (!isSameDocument) close();
      }),
    );
    applyBounds(record);
    this.records.set(previewId, record);
    return record;
  }
}

/** Returns the wireframe's HTML if the URL contains the ID of the latest load. Requests of earlier loads fail. */
function respondToRequest(url: string, { loadId, html }: WireframePreviewRecord): SchemeAnswer {
  // For `preview/<id>` after the scheme, the path is `/<id>` and splits into an empty string and
  // the ID, hence index 1. Further path segments are ignored.
  const { host, pathname } = new URL(url);
  if (host !== 'preview' || !loadId || pathname.split('/')[1] !== loadId) {
    return { status: 404, headers: {}, body: 'Not found' };
  }
  return {
    status: 200,
    headers: {
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': CSP,
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
    },
    body: html,
  };
}

function load(record: WireframePreviewRecord, html: string): Promise<void> {
  // Both fields must be set before the view loads, because its request is answered from them.
  record.html = html;
  record.loadId = randomUUID();
  return record.view.load(`${SCHEME}://preview/${record.loadId}`);
}

function applyBounds({ view, bounds }: WireframePreviewRecord): void {
  const { x, y, width, height, visible } = bounds ?? HIDDEN;
  // Rounds to whole numbers and raises negative sizes to 0: a width of 300.5 becomes 301, and -3.2
  // becomes 0. Positions may stay negative.
  view.setBounds({
    x: Math.round(x),
    y: Math.round(y),
    width: Math.max(0, Math.round(width)),
    height: Math.max(0, Math.round(height)),
  });
  view.setVisible(visible && width > 0 && height > 0);
}
