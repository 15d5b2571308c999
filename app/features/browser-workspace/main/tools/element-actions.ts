import type {
  BrowserClickParams,
  BrowserClickResult,
  BrowserFillParams,
  BrowserFillResult,
  BrowserPressParams,
  BrowserPressResult,
  BrowserSelectOptionParams,
  BrowserSelectOptionResult,
  BrowserState,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import type { KeyboardInput } from '../../../../shell';
import { type BrowserError, emptyBrowserError } from '../../contract/browser-url';
import type { ProbedElement, ProbeRequest } from '../../contract/page-tools';
import type { BrowserTabRecord, BrowserWorkspaceRecord } from '../browser-workspace-types';
import { ActionTimeLimit, clampActionTimeout } from './action-time';
import { changeFieldAndReadNewValues } from './change-field';
import { enumContractValue, MOUSE_BUTTONS, PRESS_KEYS } from './enum-values';
import { createElementQuery, validateLocator } from './locators';
import { PageAction } from './page-action';
import type { BrowserPageRuntime } from './page-runtime';
import { CANCELLED_ERROR, ToolFailure } from './tool-errors';
import type { PreparedTarget, TabCall, ToolTargets } from './tool-targets';

interface Outcome {
  success: boolean;
  /** Whether the input was sent. The page may still have ignored it or not accepted the value. */
  isDone: boolean;
  error: BrowserError;
  state: BrowserState;
  matchCount: number;
}

const MAX_OPTIONS = 100;
const MAX_SHOWN_LENGTH = 200;
const SELECT_ALL_MODIFIER = process.platform === 'darwin' ? 'meta' : 'control';
const MAX_CLICKS = 3;
/** The time to wait after a click for a navigation to start. */
const CLICK_SETTLES_MS = 100;

const isReady = ({ offered, enabled }: ProbedElement) => offered && enabled;
const isFillable = (element: ProbedElement) => isReady(element) && element.editable;

/** Implements the tools with which agents click, fill, select and press keys. */
export class ElementActions {
  constructor(
    private readonly targets: ToolTargets,
    private readonly runtime: BrowserPageRuntime,
  ) {}

  async clickToolTarget(
    workspace: BrowserWorkspaceRecord,
    params: BrowserClickParams,
    signal: AbortSignal,
  ): Promise<BrowserClickResult> {
    let finalUrl = '';
    const outcome = await this.act(workspace, params, signal, async (action, { tab, url }) => {
      const { guest } = action;
      finalUrl = url;
      const locator = requireLocator(params.locator);
      const button = enumContractValue(MOUSE_BUTTONS, params.button);
      if (!button) {
        throw new ToolFailure('invalid_button', 'Button must be left, right, or middle.');
      }
      const clickCount = Math.min(MAX_CLICKS, Math.floor(Math.max(1, params.clickCount)));
      try {
        await action.waitForElement(locator, isReady);
        const getTargetPoint = async (flags: Partial<ProbeRequest>) => {
          const target = await action.waitUntilReachable(locator, isReady, {
            watchesPlace: true,
            ...flags,
          });
          return this.pointForInput(workspace, tab, target);
        };
        let wrongElement: string;
        do {
          const first = await getTargetPoint({ scrollIntoView: true });
          await action.sendInput({ type: 'mouseMove', ...first });
          // Gets the position again, because some elements move or get covered when the pointer reaches them.
          const point = await getTargetPoint({ guardsPress: true, isFound: true });
          await action.sendInput({ type: 'mouseDown', ...point, button, clickCount });
          await action.sendInput({ type: 'mouseUp', ...point, button, clickCount });
          wrongElement = await action.endPress();
        } while (wrongElement && action.time.leftMs > 0);
        if (wrongElement) {
          throw new ToolFailure(
            'interaction_failed',
            `Nothing was clicked, because ${wrongElement} appeared under the pointer at the last moment.`,
          );
        }
        finalUrl = await settleClickFinalUrl(action, url);
      } catch (error) {
        finalUrl = guest.url() || url;
        throw error;
      }
    });
    return { ...outcome, clicked: outcome.isDone, finalUrl };
  }

  async fillToolTarget(
    workspace: BrowserWorkspaceRecord,
    params: BrowserFillParams,
    signal: AbortSignal,
  ): Promise<BrowserFillResult> {
    const { value } = params;
    const outcome = await this.act(workspace, params, signal, async (action) => {
      const locator = requireLocator(params.locator);
      const fieldState = await action.waitForElement(
        locator,
        (each) => each.nativeSelect || isFillable(each),
      );
      if (fieldState.nativeSelect) {
        throw new ToolFailure(
          'unsupported_element',
          'Native select elements require browser_select_option; choose an option by value or exact label.',
        );
      }
      if (fieldState.takesWholeValue) {
        await changeFieldAndReadNewValues(
          action,
          { tool: 'setValue', request: { ...createElementQuery(locator), value } },
          {
            documentChanged:
              'The page changed while the field was filled; inspect the page before retrying.',
            notApplied: {
              code: 'value_not_applied',
              message: 'The field disappeared before its value could be checked.',
            },
            timeout: `Locator was not actionable within ${action.time.totalMs}ms.`,
            otherwise: 'The value could not be set.',
          },
        );
        return;
      }
      const flags = { scrollIntoView: true, focus: true, selectContent: true };
      const { codeEditor } = await action.waitUntilReachable(locator, isFillable, flags);
      if (codeEditor) await press(action, 'A', [SELECT_ALL_MODIFIER]);
      // Presses Delete to clear the selected text, because inserting an empty string leaves it in place.
      if (!value) await press(action, 'Delete');
      else if (!codeEditor || !(await action.paste(value))) await action.insertText(value);
      const actualValue = codeEditor ? null : await action.readBack(locator, value);
      if (actualValue === null) return;
      throw new ToolFailure(
        'value_not_applied',
        `The field now contains ${JSON.stringify(actualValue.slice(0, MAX_SHOWN_LENGTH))} instead of your value.`,
      );
    });
    return { ...outcome, filled: outcome.isDone };
  }

  async selectOptionToolTarget(
    workspace: BrowserWorkspaceRecord,
    params: BrowserSelectOptionParams,
    signal: AbortSignal,
  ): Promise<BrowserSelectOptionResult> {
    const { values, labels } = params;
    let selectedValues: string[] = [];
    const outcome = await this.act(workspace, params, signal, async (action) => {
      const locator = requireLocator(params.locator);
      const options = [...values, ...labels];
      const isOneList = values.length > 0 !== labels.length > 0;
      if (!isOneList || options.length > MAX_OPTIONS || new Set(options).size < options.length) {
        throw new ToolFailure(
          'invalid_selection',
          'Provide exactly one non-empty list of at most 100 unique strings: values or labels.',
        );
      }
      selectedValues = await changeFieldAndReadNewValues(
        action,
        { tool: 'select', request: { ...createElementQuery(locator), values, labels } },
        {
          documentChanged: 'The page changed during selection; inspect it before retrying.',
          notApplied: {
            code: 'selection_not_applied',
            message: 'The selected control disappeared before verification.',
          },
          timeout:
            'The select or requested options were not available and enabled within the timeout.',
          otherwise: 'Selection failed.',
        },
      );
    });
    return { ...outcome, selectedValues };
  }

  async pressToolTarget(
    workspace: BrowserWorkspaceRecord,
    params: BrowserPressParams,
    signal: AbortSignal,
  ): Promise<BrowserPressResult> {
    const outcome = await this.act(workspace, params, signal, async (action) => {
      const key = enumContractValue(PRESS_KEYS, params.key);
      if (!key) {
        throw new ToolFailure('invalid_key', 'Key is not in the browser verification allowlist.');
      }
      if (params.locator) {
        await action.waitForElement(params.locator, isReady);
        const flags = { scrollIntoView: true, focus: true };
        await action.waitUntilReachable(params.locator, isReady, flags);
      } else {
        action.bindToDocument();
      }
      await press(action, key);
    });
    return { ...outcome, pressed: outcome.isDone };
  }

  /** Runs a tool call: prepares the page, carries out `work`, and returns the result for the agent. */
  private async act(
    workspace: BrowserWorkspaceRecord,
    params: TabCall & { timeoutMs: number; site?: string },
    signal: AbortSignal,
    work: (action: PageAction, target: PreparedTarget) => Promise<void>,
  ): Promise<Outcome> {
    const prepared = await this.targets.prepareInteraction(workspace, params, signal);
    const createResult = (
      error: BrowserError | null,
      matchCount = 0,
      isDone = error === null,
    ): Outcome => ({
      success: error === null,
      isDone,
      error: error ?? emptyBrowserError(),
      state: this.targets.stateOf(workspace, prepared.tab),
      matchCount,
    });
    if (prepared.error) return createResult(prepared.error);
    if (signal.aborted) return createResult(CANCELLED_ERROR);
    const time = new ActionTimeLimit(clampActionTimeout(params.timeoutMs));
    const action = new PageAction(this.runtime, prepared.guest, time, signal, params.site);
    const { use } = this.targets.guests;
    const { conversationId, tabId, timeoutMs, site, ...call } = params;
    use.begin(prepared.guest, 'agent', { isInput: true, call: JSON.stringify(call) });
    try {
      await work(action, prepared);
      return createResult(use.end(prepared.guest), action.matchCount, true);
    } catch (error) {
      if (!(error instanceof ToolFailure)) throw error;
      const { code, message } = use.end(prepared.guest) ?? error;
      return createResult({ code, message }, action.matchCount);
    }
  }

  /**
   * Converts a position in the page to one on the screen, because a page with an emulated viewport may be drawn
   * smaller.
   */
  private pointForInput(
    { workspaceId }: BrowserWorkspaceRecord,
    { tabId }: BrowserTabRecord,
    { x, y }: { x: number; y: number },
  ) {
    const { scale = 1 } = this.targets.guests.getEmulation(workspaceId, tabId) ?? {};
    return { x: Math.round(x * scale), y: Math.round(y * scale) };
  }
}

function requireLocator(locator: BrowserClickParams['locator']) {
  if (!locator) throw new ToolFailure('invalid_locator', 'Locator is required.');
  const error = validateLocator(locator);
  if (error) throw new ToolFailure(error.code, error.message);
  return locator;
}

const CHARACTERS: Partial<Record<string, string>> = { Enter: '\r', Space: ' ' };

/** Presses and releases a key. */
async function press(
  action: PageAction,
  key: string,
  modifiers: KeyboardInput['modifiers'] = [],
): Promise<void> {
  const character = CHARACTERS[key];
  const inputs: KeyboardInput[] = [
    { type: 'keyDown', key, modifiers },
    ...(character ? [{ type: 'char' as const, key: character }] : []),
    { type: 'keyUp', key, modifiers },
  ];
  for (const input of inputs) {
    // If the key press has submitted a form, the event for releasing the key must not reach the page that opens next.
    if (input.type === 'keyUp' && action.hasDocumentChanged) return;
    await action.sendInput(input);
  }
}

/**
 * Waits until a click has caused its navigation, if any, and returns the page's address. Never throws an error,
 * because the click has already happened.
 */
async function settleClickFinalUrl(
  { guest, time, signal }: PageAction,
  previousUrl: string,
): Promise<string> {
  const startedAt = Date.now();
  let url = guest.url() || previousUrl;
  let hasNavigated = guest.isLoading();
  while (!signal.aborted && time.leftMs > 0) {
    url = guest.url() || url;
    const isLoading = guest.isLoading();
    hasNavigated ||= isLoading || url !== previousUrl;
    if (hasNavigated ? !isLoading : Date.now() - startedAt >= CLICK_SETTLES_MS) return url;
    await time.pause(signal);
  }
  return guest.url() || url;
}
