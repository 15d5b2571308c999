import type { BrowserLocator } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import type { GuestContents, KeyboardInput, MouseInput } from '../../../../shell';
import type { BrowserError } from '../../contract/browser-url';
import { PAGE_NOT_RESPONDING_MESSAGE } from '../../contract/page-messages';
import type { LocatorProbe, ProbedElement, ProbeRequest } from '../../contract/page-tools';
import { type ActionTimeLimit, pageInspectionWithTimeout } from './action-time';
import { isSameOriginOrBothLocal } from './call-subject';
import { createElementQuery, strictLocatorError, validateLocator } from './locators';
import type { BrowserPageRuntime } from './page-runtime';
import {
  CANCELLED_ERROR,
  isTransientPageExecutionError,
  ToolFailure,
  toToolFailure,
} from './tool-errors';
import { validateInteractionUrl } from './tool-targets';

type ElementTest = (element: ProbedElement) => boolean;

/**
 * How long an element of an earlier snapshot may be missing before it counts as removed. While a page is being redrawn,
 * its elements may be missing briefly.
 */
const MAX_REDRAW_MS = 1000;

const throwError = (error: BrowserError | null): void => {
  if (error) throw new ToolFailure(error.code, error.message);
};

/** One tool call on one page, from finding the element to sending the last input. */
export class PageAction {
  /** The number of elements that matched in the last check of the page. */
  matchCount = 0;
  /** Identifies the document in which the element was found, so that input is never sent to another document. */
  private revision: number | null = null;
  private lostSince: number | null = null;

  constructor(
    readonly runtime: BrowserPageRuntime,
    readonly guest: GuestContents,
    readonly time: ActionTimeLimit,
    readonly signal: AbortSignal,
    /** The only website on which the tool call may act. If missing, it may act on any website. */
    private readonly site?: string,
  ) {}

  /** Makes the call fail if the page loads another document from now on. */
  bindToDocument(): void {
    this.revision = this.runtime.revision(this.guest);
  }

  get hasDocumentChanged(): boolean {
    return this.revision !== null && this.revision !== this.runtime.revision(this.guest);
  }

  /** Throws if the call was canceled, its page was closed, or the page shows a document that the call must not use. */
  check(): void {
    if (this.signal.aborted) throwError(CANCELLED_ERROR);
    if (!this.runtime.isAvailable(this.guest)) {
      throw new ToolFailure(CANCELLED_ERROR.code, 'Browser guest is no longer available.');
    }
    throwError(validateInteractionUrl(this.guest.url()));
    if (this.site !== undefined && !isSameOriginOrBothLocal(this.guest.url(), this.site)) {
      throw new ToolFailure(
        'document_changed',
        'The page has changed to another site. Take a fresh snapshot, then try again.',
      );
    }
    if (this.hasDocumentChanged) {
      throw new ToolFailure(
        'document_changed',
        'The page changed after the element was found. Take a fresh snapshot.',
      );
    }
  }

  /**
   * Throws an error if an element has been missing for longer than `MAX_REDRAW_MS`. A shorter absence isn't an error,
   * because the page may be redrawing the element.
   */
  failIfLost(lost: string): void {
    if (!lost) this.lostSince = null;
    else this.lostSince ??= Date.now();
    if (this.lostSince === null || Date.now() - this.lostSince < MAX_REDRAW_MS) return;
    throw new ToolFailure('element_changed', lost);
  }

  /** Waits until the element exists and `isReady` accepts it. */
  async waitForElement(
    locator: BrowserLocator | undefined,
    isReady: ElementTest,
  ): Promise<ProbedElement> {
    if (!locator) throw new ToolFailure('invalid_locator', 'Locator is required.');
    throwError(validateLocator(locator));
    let isDisabled = false;
    let isNotEditable = false;
    let isMissing = false;
    const reason = () => {
      if (isDisabled) return ' The element is disabled.';
      if (isNotEditable) return ' The element is not editable.';
      if (!isMissing) return '';
      return this.matchCount > 0
        ? ` The index is too high. Number of elements that match the locator: ${this.matchCount}.`
        : ' No element matches the locator.';
    };
    const timeout = () =>
      this.timeout(`Locator was not actionable within ${this.time.totalMs}ms.${reason()}`);
    while (this.time.leftMs > 0) {
      this.check();
      try {
        const { selected } = await this.probe(locator, { leavesField: isDisabled });
        isDisabled = selected?.offered === true && !selected.enabled;
        isMissing = selected === null;
        if (selected && isReady(selected)) {
          this.bindToDocument();
          return selected;
        }
        isNotEditable = selected?.offered === true && !selected.editable;
      } catch (error) {
        if (!isTransientPageExecutionError(error)) {
          throw toToolFailure(error, timeout, 'Could not inspect the page.');
        }
      }
      await this.time.pause(this.signal);
    }
    this.check();
    throw timeout();
  }

  /** Waits until a click would reach the element. Call this right before the input is sent. */
  async waitUntilReachable(
    locator: BrowserLocator,
    isActionable: ElementTest,
    flags: Partial<ProbeRequest> = {},
  ): Promise<ProbedElement> {
    this.matchCount = 0;
    let reason = '';
    let { isFound } = flags;
    const failure = () =>
      new ToolFailure(
        'interaction_failed',
        `The target is no longer visible, enabled, editable, or unobscured. ${reason}`.trim(),
      );
    while (this.time.leftMs > 0) {
      this.check();
      const { selected } = await this.probe(locator, { ...flags, isFound }).catch((error) => {
        const timeout = () =>
          reason
            ? failure()
            : this.timeout('The browser action timed out while revalidating its target.');
        throw toToolFailure(error, timeout, 'Could not revalidate the target element.');
      });
      if (selected && !selected.obstacle && isActionable(selected)) return selected;
      reason = selected?.obstacle ?? '';
      isFound = false;
      await this.time.pause(this.signal);
    }
    this.check();
    throw failure();
  }

  /**
   * If the last click was blocked because it would have hit another element, returns a description of that element.
   * Returns an empty string otherwise.
   */
  async endPress(): Promise<string> {
    if (this.hasDocumentChanged) return '';
    const { runtime, guest, time, signal } = this;
    return runtime.inspect(guest, 'endPress', [], time.leftMs, signal).catch(() => '');
  }

  /** Pastes the text into the focused field, and returns whether the page has accepted it. */
  async paste(text: string): Promise<boolean> {
    this.check();
    const { runtime, guest, time, signal } = this;
    return runtime.inspectMutation(guest, 'paste', { text }, time.leftMs, signal).catch((error) => {
      const timeout = () => this.timeout('The page did not process the pasted text in time.');
      throw toToolFailure(error, timeout, 'The value could not be inserted.');
    });
  }

  /** Returns the value of a field if it differs from the text that was typed into it, and null otherwise. */
  async readBack(locator: BrowserLocator, value: string): Promise<string | null> {
    if (this.hasDocumentChanged) return null;
    const { runtime, guest, time, signal } = this;
    const request = { ...createElementQuery(locator), value, isFound: true };
    return runtime.inspect(guest, 'readBack', [request], time.leftMs, signal).catch(() => null);
  }

  /** Sends input as if it came from the user. */
  sendInput = (input: MouseInput | KeyboardInput): Promise<void> =>
    this.send(() => this.guest.sendInput(input), 'Browser input failed.');

  insertText = (text: string): Promise<void> =>
    this.send(() => this.guest.insertText(text), 'The value could not be inserted.');

  timeout(message: string): ToolFailure {
    return new ToolFailure('timeout', appendReasonIfPageIsUnresponsive(message, this.guest));
  }

  private async probe(
    locator: BrowserLocator,
    flags: Partial<ProbeRequest> = {},
  ): Promise<LocatorProbe> {
    const request = { ...createElementQuery(locator), ...flags };
    const { guest, time, signal } = this;
    const probe = await this.runtime.inspect(guest, 'probe', [request], time.leftMs, signal);
    this.matchCount = probe.matchCount;
    if (probe.error) throw new ToolFailure('invalid_locator', probe.error);
    throwError(strictLocatorError(locator, probe.matchCount));
    this.failIfLost(probe.lost);
    return probe;
  }

  /**
   * Sends input and waits until the page has handled it. If the page opens a dialog, this takes until the dialog is
   * closed.
   */
  private async send(input: () => Promise<void>, defaultMessage: string): Promise<void> {
    this.check();
    try {
      await pageInspectionWithTimeout(input(), this.time.leftMs, this.signal);
    } catch (error) {
      const timeout = () =>
        this.timeout('The input was sent, but the page did not respond in time.');
      throw toToolFailure(error, timeout, defaultMessage);
    }
  }
}

const MAX_DIALOG_TEXT_LENGTH = 200;

/**
 * If the page doesn't respond, adds the reason to an error message. For example, the page may show a dialog that the
 * user has to answer.
 */
export function appendReasonIfPageIsUnresponsive(
  errorMessage: string,
  guestPage: GuestContents | undefined,
): string {
  const dialogText = guestPage?.getDialogText() ?? null;
  if (dialogText !== null) {
    const quotedText = JSON.stringify(dialogText.slice(0, MAX_DIALOG_TEXT_LENGTH));
    return `${errorMessage} The page shows a dialog that the user has to answer: ${quotedText}.`;
  }
  return guestPage?.isStuck() ? `${errorMessage} ${PAGE_NOT_RESPONDING_MESSAGE}` : errorMessage;
}
