/*
 * Tests the card through its form: which values can be saved, what the answer contains, and what
 * survives when the card is unmounted and rendered again. Typed values live in a map of the card's
 * module that `cleanup` doesn't clear, so request IDs matter: an unanswered request would hand its
 * values to a later test with the same ID. Each test waits for the save button to become clickable
 * before using it, because the card ignores early clicks.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { waitUntilClickable } from '../../kit/wait-until-clickable-fixture';
import { EnvVarRequestCard } from './env-var-request-card';

afterEach(cleanup);

it('the form for environment variables submits values unchanged, and rejects secrets that are too long', async () => {
  const onSubmit = vi.fn();
  // Covers the four cases: a required secret, a plain value, a required secret that gets skipped,
  // and a required one that is already saved and may therefore stay empty.
  const vars = [
    { name: 'API_KEY', required: true },
    { name: 'REGION', secret: false },
    { name: 'OLD_KEY', required: true },
    { name: 'KNOWN_KEY', required: true, isKnown: true },
  ];
  const request = { requestId: 'r1', envFilePath: '.env.local', vars };
  render(<EnvVarRequestCard request={request} onSubmit={onSubmit} onDismiss={vi.fn()} />);
  const save = screen.getByRole<HTMLButtonElement>('button', { name: 'Save Values' });
  const type = (name: string, value: string) =>
    fireEvent.change(screen.getByLabelText(name), { target: { value } });
  await waitUntilClickable(save);

  type('API_KEY', ' key ');
  // Longer than the limit of 8192 bytes, which applies only to secrets.
  type('REGION', 'x'.repeat(9000));
  type('OLD_KEY', 'half');
  expect(save.disabled).toBe(false);
  type('API_KEY', '');
  expect(save.disabled).toBe(true);
  // `é` takes two bytes in UTF-8, so 4096 of them are exactly 8192 bytes and still fit. The added
  // `a` in the next step makes 8193.
  type('API_KEY', `${'é'.repeat(4096)}`);
  expect(save.disabled).toBe(false);
  type('API_KEY', `${'é'.repeat(4096)}a`);
  expect(save.disabled).toBe(true);
  expect(screen.getByRole('alert').textContent).toMatch(/bytes or less/);

  type('API_KEY', ' key ');
  // Skipping leaves `half` out of the answer, although it was typed.
  fireEvent.click(screen.getByLabelText('Skip OLD_KEY'));
  fireEvent.click(save);
  expect(onSubmit).toHaveBeenCalledExactlyOnceWith({
    requestId: 'r1',
    values: { API_KEY: ' key ', REGION: 'x'.repeat(9000) },
    skipped: ['OLD_KEY'],
    kept: ['KNOWN_KEY'],
  });
});

it("the form for environment variables accepts line breaks only in values that aren't secret", async () => {
  const onSubmit = vi.fn();
  const vars = [{ name: 'API_KEY' }, { name: 'NOTE', secret: false }];
  const request = { requestId: 'r1', envFilePath: '.env', vars };
  render(<EnvVarRequestCard request={request} onSubmit={onSubmit} onDismiss={vi.fn()} />);
  const key = screen.getByLabelText('API_KEY');
  const paste = (text: string) => fireEvent.paste(key, { clipboardData: { getData: () => text } });
  // `fireEvent` returns false if the paste was prevented. Otherwise, the browser inserts the text.
  expect(paste('-----BEGIN KEY-----\nabc\n')).toBe(false);
  expect(screen.getByRole('alert').textContent).toMatch(/cannot contain line breaks/);

  fireEvent.change(screen.getByLabelText('NOTE'), { target: { value: 'one\ntwo' } });
  const save = screen.getByRole<HTMLButtonElement>('button', { name: 'Save Values' });
  await waitUntilClickable(save);
  // The line break in `NOTE` is allowed. What blocks saving is the refused paste into `API_KEY`.
  expect(save.disabled).toBe(true);
  // A line break at the end is ignored, so this paste is accepted and also clears the earlier
  // refusal. The simulated paste inserts no text, hence the change event that follows.
  expect(paste('abc\n')).toBe(true);
  fireEvent.change(key, { target: { value: 'abc' } });
  expect(screen.queryByRole('alert')).toBeNull();
  fireEvent.click(save);
  expect(onSubmit.mock.lastCall?.[0].values).toEqual({ API_KEY: 'abc', NOTE: 'one\ntwo' });
});

it('the form for environment variables never saves an empty value in place of a refused secret', async () => {
  const onSubmit = vi.fn();
  const request = { requestId: 'r3', envFilePath: '.env', vars: [{ name: 'API_KEY' }] };
  const card = <EnvVarRequestCard request={request} onSubmit={onSubmit} onDismiss={vi.fn()} />;
  render(card);
  const clipboardData = { getData: () => 'one\ntwo' };
  fireEvent.paste(screen.getByLabelText('API_KEY'), { clipboardData });

  // The user looks at another chat, and comes back.
  cleanup();
  // The refusal must outlive the unmount. Otherwise the empty field would look valid, since
  // `API_KEY` isn't required.
  render(card);
  const save = screen.getByRole<HTMLButtonElement>('button', { name: 'Save Values' });
  await waitUntilClickable(save);
  expect(screen.getByRole('alert').textContent).toMatch(/cannot contain line breaks/);
  // Submits the form directly, because a click on the disabled button would not reach the
  // handler's own check.
  fireEvent.submit(save.form as HTMLFormElement);
  expect(onSubmit).not.toHaveBeenCalled();

  fireEvent.click(screen.getByLabelText('Skip API_KEY'));
  fireEvent.click(save);
  expect(onSubmit.mock.lastCall?.[0]).toMatchObject({ values: {}, skipped: ['API_KEY'] });
});

it('values typed into a request for environment variables are kept when the user switches to another chat', async () => {
  const request = {
    requestId: 'r2',
    envFilePath: '.env',
    vars: [{ name: 'API_KEY' }, { name: 'B' }],
  };
  const save = () => screen.getByRole('button', { name: 'Save Values' });
  // Unmounts the card and renders it anew, so only what was kept outside the component can
  // reappear.
  const open = async () => {
    cleanup();
    const answers = { onSubmit: vi.fn(), onDismiss: vi.fn() };
    const drawn = render(<EnvVarRequestCard request={request} {...answers} />);
    await waitUntilClickable(save());
    return drawn;
  };
  const key = () => screen.getByLabelText<HTMLInputElement>('API_KEY');
  await open();
  fireEvent.change(key(), { target: { value: 'half' } });
  fireEvent.click(screen.getByLabelText('Skip B'));
  const { rerender } = await open();
  expect(key().value).toBe('half');
  expect(screen.getByLabelText<HTMLInputElement>('Skip B').checked).toBe(true);

  fireEvent.click(save());
  const answers = { onSubmit: vi.fn(), onDismiss: vi.fn() };
  // Saving has dropped the typed values. The error must bring them back, so that the user can try
  // again.
  rerender(<EnvVarRequestCard request={request} error="The disk is full." {...answers} />);
  await open();
  expect(key().value).toBe('half');
  // This time no error follows, so the next card starts empty.
  fireEvent.click(save());
  await open();
  expect(key().value).toBe('');
});
