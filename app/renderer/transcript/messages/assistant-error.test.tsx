// @vitest-environment jsdom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { platformService } from '../../services/platform/platform-service';
import { type AssistantErrorCode, assistantErrorFromText } from './assistant-error';
import { AssistantErrorCard } from './assistant-error-card';
import { assistantErrorCopy, getAssistantErrorSeverity } from './assistant-error-copy';

/**
 * The last test expects this whole string, 32 characters after the prefix, to be replaced by
 * `[redacted]`.
 */
const SECRET = `sk-proj-${'a1B2'.repeat(8)}`;
/**
 * Puts the marker in front, because a text without a marker and without a backend code yields null
 * instead of an error.
 */
const parseAnswerError = (errorText: string) =>
  assistantErrorFromText(`Sorry, I encountered an error: ${errorText}`);

describe('an error in an answer', () => {
  it('is separated from the preceding text and from its technical details', () => {
    // The error starts at the marker and its details at the traceback heading. The line break and
    // indentation before `gpt-5` belong to the summary, where each run of whitespace becomes one
    // space. The details keep their line breaks.
    const answer = [
      'Half of it is done.',
      '',
      'Sorry, I encountered an error: Error code: 429 for',
      '  gpt-5',
      'Traceback (most recent call last):',
      '  File "turn.py", line 2',
    ].join('\n');
    const info = assistantErrorFromText(answer);
    // No backend code is passed, so everything here comes from the text: `429` gives the code, and
    // `gpt` in `gpt-5` gives the provider.
    expect(info).toEqual({
      code: 'rate_limit',
      provider: 'OpenAI',
      preamble: 'Half of it is done.',
      rawMessage: 'Error code: 429 for gpt-5',
      details: 'Traceback (most recent call last):\n  File "turn.py", line 2',
    });
    expect(assistantErrorFromText('All is well.')).toBeNull();
    // Without a traceback heading, the details begin at the first line that starts with `File "`.
    expect(parseAnswerError('It broke\nFile "turn.py", line 2')).toMatchObject({
      rawMessage: 'It broke',
      details: 'File "turn.py", line 2',
    });
  });

  // Several texts match more than one test, so these cases also fix the order of the tests. `401
  // after a timeout` contains words for both a rejected key and a network error, and the key is
  // tested first. The `(401)` after a missing key must likewise not turn it into a rejected one.
  it.each<[string, AssistantErrorCode]>([
    ['Missing Gemini API key (401)', 'missing_api_key'],
    ['Please set the ANTHROPIC_API_KEY variable', 'missing_api_key'],
    ['401 after a timeout', 'invalid_api_key'],
    ['Quota exceeded', 'rate_limit'],
    ['The prompt is too long', 'context_length'],
    ['ECONNREFUSED', 'network'],
    ['Unsupported kind of image', 'unsupported_attachment'],
    ['It broke', 'unknown'],
  ])('is classified by its text: %s', (errorText, code) => {
    expect(parseAnswerError(errorText)?.code).toBe(code);
  });
});

describe('an error with a code from the cloud service', () => {
  // The table of codes is read before the `runtime_` prefix is tested; otherwise
  // `runtime_admission_cancelled` would become a connection error. `origin_runtime_unavailable`
  // isn't in the table and is recognized by its prefix. `constructor` is a property that every
  // plain object inherits, so the lookup must accept own keys alone.
  it.each<[string, AssistantErrorCode]>([
    ['codex_oauth_reconnect_required', 'chatgpt_reconnect'],
    ['runtime_admission_cancelled', 'prompt_stopped'],
    ['runtime_session_changed', 'runtime_session_changed'],
    ['origin_runtime_unavailable', 'runtime_connection'],
    ['managed_concurrency_exceeded', 'managed_provider_rate_limit'],
    ['constructor', 'other_failure'],
  ])('is classified by the code %s', (backendCode, code) => {
    const advice = { retryable: false };
    expect(assistantErrorFromText(' Broken ', backendCode, advice)).toEqual({
      code,
      rawMessage: 'Broken',
      retryable: false,
    });
  });

  // This code is in neither table, so it becomes `other_failure`, whose description is the message
  // itself. The advice then decides whether a retry is listed.
  it.each([
    [true, ['retry']],
    [false, []],
  ])('is described by its message if the code is unknown (retryable: %s)', (retryable, actions) => {
    const message = 'This chat now runs in the cloud. Review your prompt before sending again.';
    const info = assistantErrorFromText(message, 'conversation_active_in_cloud', { retryable });
    expect(info && assistantErrorCopy(info)).toEqual({
      title: 'Something went wrong',
      description: message,
      actions,
    });
  });

  it('contains the time when a limit ends, if it is known', () => {
    const describeLimit = (resetAt?: number) =>
      assistantErrorCopy({ code: 'chatgpt_usage_limit', rawMessage: '', resetAt }).description;
    // The timestamp counts seconds: 1,800,000,000 is 08:00 UTC on Jan 15, 2027. Read as
    // milliseconds, it would fall in January 1970.
    expect(describeLimit(1_800_000_000)).toContain('It resets at Jan 15, 2027');
    const pause = { code: 'provider_overloaded', rawMessage: '', resetAt: 1_800_000_000 } as const;
    expect(assistantErrorCopy(pause).description).toContain('trying again at Jan 15, 2027');
    // None of these gives a usable time: a missing value, zero, a fraction, and a number of
    // seconds that exceeds the range of `Date` once it is converted to milliseconds.
    for (const unknown of [undefined, 0, 1.5, Number.MAX_SAFE_INTEGER]) {
      expect(describeLimit(unknown)).not.toContain('resets');
    }
  });
});

it.each([
  ['provider_credentials_missing', 'Anthropic API key missing'],
  ['provider_credentials_invalid', 'Anthropic rejected the API key'],
  ['provider_unreachable', 'Couldn’t reach Anthropic'],
  ['provider_context_limit', 'Conversation too long for this model'],
])(
  'classifies the error %s by its code, and finds the provider in the message',
  (backendCode, title) => {
    const titleOf = (message: string) => {
      const info = assistantErrorFromText(message, backendCode);
      return info && assistantErrorCopy(info).title;
    };
    // This message has no marker, so the backend code decides the kind of error and the message
    // supplies just the provider's name.
    expect(titleOf('Anthropic is not happy.')).toBe(title);
    // Older stored answers have no error code, so the error is recognized by its text.
    expect(titleOf('Sorry, I encountered an error: Missing OpenAI API key.')).toBe(
      'OpenAI API key missing',
    );
  },
);

// The provider is optional in the result, so the titles need a wording without a name. `Claude`
// counts as a name of Anthropic, and `connection` makes the last text a network error.
it('mentions no provider if the error’s text contains no known provider', () => {
  const copyOf = (errorText: string) => {
    const info = parseAnswerError(errorText);
    return info && `${assistantErrorCopy(info).title}, ${getAssistantErrorSeverity(info)}`;
  };
  expect(copyOf('429')).toBe('The provider rate limit reached, warning');
  expect(copyOf('401')).toBe('Provider rejected the API key, error');
  expect(copyOf('Claude: connection lost')).toBe('Couldn’t reach Anthropic, error');
});

describe('AssistantErrorCard', () => {
  afterEach(cleanup);
  // Renders the card and returns the labels of its buttons in document order. `getAllByRole`
  // throws if there are none, so a case must leave at least one button.
  const show = (
    backendCode: string,
    handlers: Pick<Parameters<typeof AssistantErrorCard>[0], 'onOpenSettings' | 'onRetry'>,
    message = 'It broke',
  ) => {
    // The suggested retry accompanies each non-empty code, yet `actor_owner_lost` is expected to
    // offer no Retry button: the suggestion alone doesn't add one. With an empty code, the error
    // is found by the marker and the advice is dropped.
    const parsed = assistantErrorFromText(message, backendCode, { suggestedAction: 'retry' });
    if (!parsed) throw new Error('No error');
    render(
      <PlatformProvider service={platformService}>
        <AssistantErrorCard parsed={parsed} {...handlers} />
      </PlatformProvider>,
    );
    return screen.getAllByRole('button').map(({ textContent }) => textContent);
  };

  it.each([
    ['managed_credits_insufficient', ['View billing', 'Provider settings', 'Technical details']],
    ['provider_rate_limited', ['Provider settings', 'Retry', 'Technical details']],
    ['provider_overloaded', ['Retry', 'Technical details']],
    ['actor_owner_lost', ['Technical details']],
    ['actor_user_left', ['Retry']],
    ['provider_stream_failed', ['Retry']],
    ['provider_model_unavailable', ['Provider settings']],
  ])('offers the buttons that can solve the error %s', (code, buttons) => {
    expect(show(code, { onOpenSettings: vi.fn(), onRetry: vi.fn() })).toEqual(buttons);
  });

  it('hides buttons for which the page has no handler', () => {
    expect(show('provider_rate_limited', { onRetry: vi.fn() })).toEqual([
      'Retry',
      'Technical details',
    ]);
  });

  it('runs one retry at a time, and allows another one after a failure', async () => {
    // The promise's executor replaces this function when `onRetry` runs, so `fail` has an effect
    // only after the click.
    let fail = () => {};
    const onRetry = vi.fn(
      () =>
        new Promise((_, reject) => {
          fail = () => reject(new Error('No'));
        }),
    );
    show('provider_overloaded', { onRetry });
    // The second click arrives while the first retry is still pending, and must not start another.
    await userEvent.dblClick(screen.getByRole('button', { name: 'Retry' }));
    const isDisabled = (button: HTMLElement) => button.getAttribute('aria-disabled') === 'true';
    expect(isDisabled(screen.getByRole('button', { name: 'Retrying…' }))).toBe(true);
    expect(onRetry).toHaveBeenCalledOnce();
    fail();
    expect(isDisabled(await screen.findByRole('button', { name: 'Retry' }))).toBe(false);
  });

  it('removes secrets from the shown and copied details', async () => {
    // `setup` also installs the clipboard stub that is read at the end of this test, since jsdom
    // has no clipboard of its own.
    const user = userEvent.setup();
    // The secret occurs on both sides of the line break before `File "`, so that the summary and
    // the details are each tested for redaction.
    const answerText = `Sorry, I encountered an error: Incorrect API key ${SECRET}\nFile "a", key ${SECRET}`;
    show('', {}, answerText);
    await user.click(screen.getByRole('button', { name: 'Technical details' }));
    expect(document.body.textContent).toContain('[redacted]');
    expect(document.body.textContent).not.toContain(SECRET);
    await user.click(screen.getByRole('button', { name: 'Copy technical details' }));
    // Copying is asynchronous, so the clipboard is read again until it holds the text. An empty
    // line separates the message from the details.
    await waitFor(async () =>
      expect(await navigator.clipboard.readText()).toBe(
        'Incorrect API key [redacted]\n\nFile "a", key [redacted]',
      ),
    );
  });
});
