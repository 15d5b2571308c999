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
import { ActionTime, clampActionTimeout } from './action-time';
import { changePage } from './authorised-change';
import { enumContractValue, MOUSE_BUTTONS, PRESS_KEYS } from './contract-values';
import { elementQuery, validateLocator } from './locators';
import { PageAction } from './page-action';
import type { BrowserPageRuntime } from './page-runtime';
import { CANCELLED, ToolFailure } from './tool-errors';
import type { PreparedTarget, TabCall, ToolTargets } from './tool-targets';

interface Outcome {
  success: boolean;
  /** The input went out, though the page may have refused what it was to bring. */
  isDone: boolean;
  error: BrowserError;
  state: BrowserState;
  matchCount: number;
}

const MOST_OPTIONS = 100;
const MOST_OF_A_VALUE = 200;
const SELECTS_ALL = process.platform === 'darwin' ? 'meta' : 'control';
const MOST_CLICKS = 3;
/** After this long without a navigation a click has brought none. */
const CLICK_SETTLES_MS = 100;

const isReady = ({ offered, enabled }: ProbedElement) => offered && enabled;
const isFillable = (element: ProbedElement) => isReady(element) && element.editable;

/** What agents do to the elements of a page. */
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
      const clickCount = Math.min(MOST_CLICKS, Math.floor(Math.max(1, params.clickCount)));
      try {
        await action.find(locator, isReady);
        const aim = async (flags: Partial<ProbeRequest>) => {
          const target = await action.recheck(locator, isReady, { watchesPlace: true, ...flags });
          return this.pointForInput(workspace, tab, target);
        };
        let other: string;
        do {
          const first = await aim({ scrollIntoView: true });
          await action.sendInput({ type: 'mouseMove', ...first });
          // Some elements move, or are covered, as soon as the pointer comes.
          const point = await aim({ guardsPress: true, isFound: true });
          await action.sendInput({ type: 'mouseDown', ...point, button, clickCount });
          await action.sendInput({ type: 'mouseUp', ...point, button, clickCount });
          other = await action.endPress();
        } while (other && action.time.leftMs > 0);
        if (other) {
          throw new ToolFailure(
            'interaction_failed',
            `Nothing was pressed: ${other} came under the pointer at the last moment.`,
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
      const found = await action.find(locator, (each) => each.nativeSelect || isFillable(each));
      if (found.nativeSelect) {
        throw new ToolFailure(
          'unsupported_element',
          'Native select elements require browser_select_option; choose an option by value or exact label.',
        );
      }
      if (found.takesWholeValue) {
        await changePage(
          action,
          { tool: 'setValue', request: { ...elementQuery(locator), value } },
          {
            documentChanged: 'The page changed while it was filled; inspect it before retrying.',
            notApplied: {
              code: 'value_not_applied',
              message: 'The input disappeared before its value could be read back.',
            },
            timeout: `Locator was not actionable within ${action.time.totalMs}ms.`,
            otherwise: 'The value could not be set.',
          },
        );
        return;
      }
      const flags = { scrollIntoView: true, focus: true, selectContent: true };
      const { codeEditor } = await action.recheck(locator, isFillable, flags);
      if (codeEditor) await press(action, 'A', [SELECTS_ALL]);
      // Inserting nothing would leave what is selected.
      if (!value) await press(action, 'Delete');
      else if (!codeEditor || !(await action.paste(value))) await action.insertText(value);
      const held = codeEditor ? null : await action.readBack(locator, value);
      if (held === null) return;
      throw new ToolFailure(
        'value_not_applied',
        `The field did not keep the value as it was given. It holds ${JSON.stringify(held.slice(0, MOST_OF_A_VALUE))} now.`,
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
      const wanted = [...values, ...labels];
      const isOneList = values.length > 0 !== labels.length > 0;
      if (!isOneList || wanted.length > MOST_OPTIONS || new Set(wanted).size < wanted.length) {
        throw new ToolFailure(
          'invalid_selection',
          'Provide exactly one non-empty list of at most 100 unique strings: values or labels.',
        );
      }
      selectedValues = await changePage(
        action,
        { tool: 'select', request: { ...elementQuery(locator), values, labels } },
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
        await action.find(params.locator, isReady);
        const flags = { scrollIntoView: true, focus: true };
        await action.recheck(params.locator, isReady, flags);
      } else {
        action.stayHere();
      }
      await press(action, key);
    });
    return { ...outcome, pressed: outcome.isDone };
  }

  /** Everything that a call may do, from the tab's page to what the agent is told. */
  private async act(
    workspace: BrowserWorkspaceRecord,
    params: TabCall & { timeoutMs: number; site?: string },
    signal: AbortSignal,
    work: (action: PageAction, target: PreparedTarget) => Promise<void>,
  ): Promise<Outcome> {
    const prepared = await this.targets.prepareInteraction(workspace, params, signal);
    const answer = (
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
    if (prepared.error) return answer(prepared.error);
    if (signal.aborted) return answer(CANCELLED);
    const time = new ActionTime(clampActionTimeout(params.timeoutMs));
    const action = new PageAction(this.runtime, prepared.guest, time, signal, params.site);
    const { use } = this.targets.guests;
    const { conversationId, tabId, timeoutMs, site, ...call } = params;
    use.begin(prepared.guest, 'agent', { isInput: true, call: JSON.stringify(call) });
    try {
      await work(action, prepared);
      return answer(use.end(prepared.guest), action.matchCount, true);
    } catch (error) {
      if (!(error instanceof ToolFailure)) throw error;
      const { code, message } = use.end(prepared.guest) ?? error;
      return answer({ code, message }, action.matchCount);
    }
  }

  /** A page that is drawn smaller than life is smaller under the pointer, too. */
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
    // The key has sent a form, for one: its release is nothing for the next page.
    if (input.type === 'keyUp' && action.hasLeft) return;
    await action.sendInput(input);
  }
}

/** Where the click has led. Never fails: the click is done. */
async function settleClickFinalUrl(
  { guest, time, signal }: PageAction,
  before: string,
): Promise<string> {
  const startedAt = Date.now();
  let url = guest.url() || before;
  let hasNavigated = guest.isLoading();
  while (!signal.aborted && time.leftMs > 0) {
    url = guest.url() || url;
    const isLoading = guest.isLoading();
    hasNavigated ||= isLoading || url !== before;
    if (hasNavigated ? !isLoading : Date.now() - startedAt >= CLICK_SETTLES_MS) return url;
    await time.pause(signal);
  }
  return guest.url() || url;
}
