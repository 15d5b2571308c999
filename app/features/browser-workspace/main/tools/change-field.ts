import type { PageOutcome, SelectionRequest, ValueRequest } from '../../contract/page-tools';
import type { PageAction } from './page-action';
import { ToolFailure, toToolFailure } from './tool-errors';

export type FieldChange =
  | { tool: 'select'; request: Omit<SelectionRequest, 'token' | 'expected'> }
  | { tool: 'setValue'; request: Omit<ValueRequest, 'token'> };

/**
 * How long an option may be missing before this counts as an error. Some pages load the options of a list only after
 * another list has changed.
 */
const MAX_OPTION_LOADING_MS = 2000;

interface Messages {
  documentChanged: string;
  notApplied: { code: string; message: string };
  timeout: string;
  otherwise: string;
}

/**
 * Changes a form field as soon as this is possible, and checks that the page has kept the change. Returns the values of
 * the selected options, or an empty array if the field isn't a `<select>`.
 */
export async function changeFieldAndReadNewValues(
  action: PageAction,
  { tool, request }: FieldChange,
  messages: Messages,
): Promise<string[]> {
  const { runtime, guest, time, signal } = action;
  const revision = runtime.revision(guest);
  const url = guest.url();
  const check = () => {
    action.check();
    if (runtime.revision(guest) === revision && guest.url() === url) return;
    throw new ToolFailure('document_changed', messages.documentChanged);
  };
  let missingOptionError: string | undefined;
  let missingSince = 0;
  const createTimeoutError = () =>
    missingOptionError === undefined
      ? action.timeout(messages.timeout)
      : new ToolFailure('invalid_selection', missingOptionError);
  const readOutcome = async (result: Promise<PageOutcome>) => {
    const outcome = await result;
    action.matchCount = outcome.matchCount;
    if (outcome.status === 'error') throw new ToolFailure(outcome.code, outcome.message);
    action.failIfLost(outcome.lost ?? '');
    return outcome;
  };

  try {
    while (time.leftMs > 0) {
      check();
      const changed = await readOutcome(
        runtime.inspectMutation(guest, tool, request as never, time.leftMs, signal),
      );
      if (changed.status === 'done') {
        check();
        const expected = { ...request, expected: changed.values, isFound: true } as never;
        const kept = await readOutcome(
          runtime.inspect(guest, tool, [expected], time.leftMs, signal),
        );
        check();
        if (kept.status === 'done') return kept.values;
        throw new ToolFailure(messages.notApplied.code, messages.notApplied.message);
      }
      if (missingOptionError === undefined) missingSince = Date.now();
      missingOptionError = changed.missingOptionError;
      if (missingOptionError !== undefined && Date.now() - missingSince >= MAX_OPTION_LOADING_MS) {
        throw createTimeoutError();
      }
      await time.pause(signal);
    }
  } catch (error) {
    throw toToolFailure(error, createTimeoutError, messages.otherwise);
  }
  check();
  throw createTimeoutError();
}
