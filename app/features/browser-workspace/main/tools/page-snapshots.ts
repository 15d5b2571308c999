/*
 * Reads a page for an agent as text plus, unless the agent declines it, a screenshot. The tab and
 * its guest are resolved first, then the page is inspected, then the image is captured, and all
 * three steps draw on one time limit. The page's identity is recorded before the inspection and
 * compared again after each slow step, so that text and image come from the same document and
 * address. Errors from these steps don't reach the caller as exceptions but are turned into a
 * result with an error code.
 */
import type {
  BrowserSnapshotParams,
  BrowserSnapshotResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import { getErrorMessage } from '../../../../../base/common/message-of';
import type { GuestContents } from '../../../../shell';
import { type BrowserError, emptyBrowserError } from '../../contract/browser-url';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from '../browser-workspace-types';
import { ActionTimeLimit, pageInspectionWithTimeout } from './action-time';
import type { OutdatedPages } from './outdated-pages';
import { appendReasonIfPageIsUnresponsive } from './page-action';
import type { BrowserPageRuntime } from './page-runtime';
import { captureSnapshotImage, type SnapshotImage } from './snapshot-image';
import {
  BrowserInspectionTimeoutError,
  BrowserOperationCancelledError,
  browserToolError,
  CANCELLED_ERROR,
  NOT_OPEN_ERROR,
} from './tool-errors';
import type { ToolTargets } from './tool-targets';

const DEFAULT_MS = 3000;
const MIN_MS = 100;
const MAX_MS = 10_000;
/**
 * Applies only to the reason for a failed image capture; the other diagnostics are added in full.
 */
const MAX_DIAGNOSTIC_LENGTH = 300;

const KEPT_PAGE_MESSAGE =
  'This page was not reloaded after the last change to the project, because the user has entered text that would be lost. To see the current version, open the page in another tab.';

interface SnapshotDocument {
  diagnostics: string[];
  timings?: Record<string, number>;
  image?: { requested: boolean; included: boolean; width: number; height: number };
}

/**
 * A missing, zero or NaN timeout becomes 3000 ms before the range is applied. For example, 50
 * becomes 100, and 60000 becomes 10000.
 */
const clampTimeout = (requestedMs: number) =>
  Math.min(MAX_MS, Math.max(MIN_MS, requestedMs || DEFAULT_MS));

/** Implements the tool with which agents read a page before they use it. */
export class PageSnapshots {
  constructor(
    private readonly targets: ToolTargets,
    private readonly runtime: BrowserPageRuntime,
    private readonly oldPages: Pick<OutdatedPages, 'hasSkippedReload'>,
  ) {}

  async snapshotToolTarget(
    workspace: BrowserWorkspaceRecord,
    params: BrowserSnapshotParams,
    signal: AbortSignal,
  ): Promise<BrowserSnapshotResult> {
    const time = new ActionTimeLimit(clampTimeout(params.timeoutMs));
    // This first lookup lets a result describe the tab even if preparing fails. When preparing
    // succeeds, its tab replaces this one.
    let tab = workspace.tabs.find(({ tabId }) => tabId === params.tabId);
    let guest: GuestContents | undefined;
    // Reads `tab` when it is called, not when it is defined, so the state belongs to the tab that
    // was resolved last. Parts that are missing are sent as empty values: an empty string, an
    // empty array or a size of 0.
    const createResult = (
      error: BrowserError | null,
      page?: SnapshotDocument,
      image?: SnapshotImage | null,
    ): BrowserSnapshotResult => ({
      success: error === null,
      error: error ?? emptyBrowserError(),
      state: this.targets.stateOf(workspace, tab),
      snapshotJson: page ? JSON.stringify(page) : '',
      imagePng: image?.png ?? new Uint8Array(),
      imageWidth: image?.width ?? 0,
      imageHeight: image?.height ?? 0,
    });
    try {
      const preparing = this.targets.prepare(workspace, params, signal);
      // If this throws or times out, `guest` stays undefined, so `explain` can't conclude from it
      // that the guest is gone.
      ({ tab, guest } = await pageInspectionWithTimeout(preparing, time.leftMs, signal));
      if (!guest) return createResult(NOT_OPEN_ERROR);
      const { page, image } = await this.read(workspace, tab, guest, params, time, signal);
      return createResult(null, page, image);
    } catch (error) {
      return createResult(this.explain(error, guest, signal));
    }
  }

  private async read(
    { workspaceId }: BrowserWorkspaceRecord,
    { tabId }: BrowserTabRecord,
    guest: GuestContents,
    { selector, includeImage = true }: BrowserSnapshotParams,
    time: ActionTimeLimit,
    signal: AbortSignal,
  ) {
    const { runtime, targets } = this;
    const startedAt = Date.now();
    // Both values must be read before the inspection. The revision reveals that another document
    // was loaded, and the address also reveals a navigation within the same document.
    const revision = runtime.revision(guest);
    const url = guest.url();
    const isSamePage = () =>
      targets.guests.get(workspaceId, tabId) === guest &&
      runtime.revision(guest) === revision &&
      guest.url() === url;

    const reading = await runtime.inspect(guest, 'snapshot', [selector], time.leftMs, signal);
    // This check comes before the names are remembered, so elements of a page that has since
    // changed aren't kept for later calls.
    if (!isSamePage()) throw new Error('Browser page changed during inspection.');
    runtime.rememberSnapshot(guest, reading.names);
    const page = JSON.parse(reading.page) as SnapshotDocument;
    // Diagnostics inform the agent without failing the snapshot.
    if (this.oldPages.hasSkippedReload(guest)) page.diagnostics.push(KEPT_PAGE_MESSAGE);
    const warning = targets.guests.use.takeError(guest);
    if (warning) page.diagnostics.push(warning.message);
    const capturedFrom = Date.now();
    let image: SnapshotImage | null = null;
    if (includeImage) {
      // A failed capture doesn't fail the snapshot: the agent still gets the text, and the reason
      // is added to the diagnostics.
      image = await captureSnapshotImage(guest, time, signal, isSamePage).catch((error) => {
        const reason = getErrorMessage(error) || 'Image capture failed.';
        page.diagnostics.push(reason.slice(0, MAX_DIAGNOSTIC_LENGTH));
        return null;
      });
    }
    // The handler above also swallows errors caused by cancellation or a page change, so both must
    // be checked again here.
    if (signal.aborted) throw new BrowserOperationCancelledError('Browser inspection cancelled.');
    if (!isSamePage()) {
      throw new Error('Browser page changed during snapshot. Take a fresh snapshot.');
    }
    page.timings = {
      browser_execution_ms: capturedFrom - startedAt,
      image_capture_ms: includeImage ? Date.now() - capturedFrom : 0,
    };
    // If `requested` is true and `included` is false, the capture failed and the diagnostics
    // contain the reason.
    page.image = {
      requested: includeImage,
      included: image !== null,
      width: image?.width ?? 0,
      height: image?.height ?? 0,
    };
    return { page, image };
  }

  private explain(error: unknown, guest: GuestContents | undefined, signal: AbortSignal) {
    const message = getErrorMessage(error) || 'Browser inspection failed.';
    const isGone = guest !== undefined && !this.runtime.isAvailable(guest);
    // Cancellation is tested first, because an aborted call or a removed guest can surface as
    // another kind of error. The original message is kept in each case, and only the code differs.
    if (error instanceof BrowserOperationCancelledError || signal.aborted || isGone) {
      return browserToolError(CANCELLED_ERROR.code, message);
    }
    if (!(error instanceof BrowserInspectionTimeoutError)) {
      return browserToolError('inspection_failed', message);
    }
    return browserToolError('inspection_timeout', appendReasonIfPageIsUnresponsive(message, guest));
  }
}
