/*
 * Tests the bridge through its own functions, against a simulated main process. A test sets
 * responses with `answer`, raises events with `emit`, and reads the outgoing requests from `sent`.
 * A request without a response rejects, but is recorded first, so a test that only checks what was
 * sent needs no handler. Each test creates its own fake, so no handlers or listeners carry over.
 */
import { describe, expect, it, vi } from 'vitest';
import { PROJECT_SOURCE_IPC } from '../features/project-source/contract';
import { getGitHubDeviceActivationUrl } from '../features/project-source/contract/device-approval';
import type { GitActionViewEvent } from '../features/project-source/contract/git-actions';
import { loginErrorChannels } from '../shared/channels/auth';
import { backendChannels } from '../shared/channels/backend';
import { fileWatchChannels } from '../shared/channels/files';
import { createFakeDesktopBridge } from './fake-bridge';

const ACTIVATION_URL = getGitHubDeviceActivationUrl('github.com');

/**
 * The timeout runs after the promise callbacks that are already queued, and after those that they
 * queue in turn. By then, an answered request has reached its listener.
 */
const waitForPendingPromises = () => new Promise((resolve) => setTimeout(resolve, 0));

describe('requests from the window to the main process', () => {
  it('contain exactly the parameters that the called API method defines', async () => {
    const { bridge, sent } = createFakeDesktopBridge();
    const clicked = { type: 'click' };
    const guest = { workspaceId: 'w', tabId: 't', webContentsId: 1 };
    // Each entry holds the call, the expected channel and the expected arguments. The click event
    // must be cut off because the restart channel takes no arguments.
    // `createProjectFolder('shop')` must gain the default 'scratch', and the two ids of
    // `settlePromptSubmission` must arrive as one object.
    const calls: [() => Promise<unknown>, string, unknown[]][] = [
      [() => (bridge.restartApp as (event: object) => Promise<void>)(clicked), 'app:restart', []],
      [() => bridge.getDeviceIdentity(), 'session:get-device-identity', [false]],
      [() => bridge.credentials.detectMachine(), 'credentials:detect-machine', [false]],
      [
        () => bridge.session.createProjectFolder('shop'),
        'session:create-project-folder',
        ['shop', 'scratch'],
      ],
      [
        () => bridge.getProjectCheckoutRegistration('/p'),
        'project:get-checkout-registration',
        ['/p'],
      ],
      [
        () => bridge.sidecar.settlePromptSubmission('c', 'm'),
        'sidecar:settle-prompt-submission',
        [{ conversationId: 'c', clientMessageId: 'm' }],
      ],
      [
        () => bridge.browserWorkspace.registerWebView(guest),
        'browserWorkspace:registerGuest',
        [guest],
      ],
      [() => bridge.runtimeHandoff.readiness(), 'runtimeHandoff:readiness', []],
    ];
    for (const [call, channel, args] of calls) {
      // Rejection is the expected result, as no handler is registered. The error message shows
      // which channel was asked.
      await expect(call()).rejects.toThrow(`No handler registered for '${channel}'`);
      expect(sent.at(-1)).toEqual({ channel, args });
    }
  });
});

describe('event subscriptions', () => {
  it('stay active if another listener unsubscribes from the same event', () => {
    const { bridge, emit } = createFakeDesktopBridge();
    const first = vi.fn();
    const second = vi.fn();
    const end = bridge.onReady(first);
    bridge.onReady(second);
    end();
    // The repeated call must have no effect, in particular not on the second listener.
    end();
    // Passes one argument more than the event has, hence the cast. The bridge cuts the arguments
    // to the channel's count, so the second listener is called once with none.
    emit(backendChannels.onReady, ...([{ surplus: true }] as unknown as []));
    expect(first).not.toHaveBeenCalled();
    expect(second.mock.calls).toEqual([[]]);
  });
});

describe('login errors', () => {
  const envelope = { id: 'e1', error: { code: 'auth_failed' as const } };

  it('are reported only once, even if the main process sends an error twice', async () => {
    const { bridge, answer, emit, sent } = createFakeDesktopBridge();
    answer(loginErrorChannels.getPending, () => envelope);
    const listener = vi.fn();
    bridge.auth.onLoginError(listener);
    // Reaches the listener at once, while the answer to the request for the pending error is still
    // on its way. Both carry the id e1, so the later one is dropped.
    emit(loginErrorChannels.raised, envelope);
    await waitForPendingPromises();
    expect(listener.mock.calls).toEqual([[{ code: 'auth_failed' }]]);
    // The acknowledgement has no handler and rejects. The bridge ignores that, but `sent` still
    // contains the request.
    expect(sent.filter(({ channel }) => channel === 'auth:ack-login-error')).toHaveLength(1);
  });

  it('are ignored if their data is invalid or the window has unsubscribed', async () => {
    const { bridge, answer, emit, sent } = createFakeDesktopBridge();
    answer(loginErrorChannels.getPending, () => envelope);
    const listener = vi.fn();
    const end = bridge.auth.onLoginError(listener);
    // The window is still subscribed while these values arrive, so the parser has to reject them.
    // The id e2 hasn't been delivered before, so the check for duplicates can't be what stops it.
    for (const value of [
      null,
      { ...envelope, id: '' },
      { id: 'e2', error: { code: 'unknown' } },
      { id: 'e2', error: { code: 'auth_failed', provider: 'gitlab' } },
      { id: 'e2', error: { code: 'auth_failed', provider: null } },
    ]) {
      emit(loginErrorChannels.raised, value);
    }
    // Ends the subscription before the valid answer for e1 arrives. Removing the event listener
    // wouldn't stop that answer, only the `active` flag does.
    end();
    await waitForPendingPromises();
    expect(listener).not.toHaveBeenCalled();
    // Only the initial request was sent: an error that the listener never received must not be
    // acknowledged.
    expect(sent.map(({ channel }) => channel)).toEqual([loginErrorChannels.getPending.name]);
  });
});

describe('subscriptions to file and git changes', () => {
  it('receive only the file changes with their own subscription id', async () => {
    const { bridge, answer, emit, sent, listenerCount } = createFakeDesktopBridge();
    let count = 0;
    // Numbers the subscriptions in the order of the calls. Both watch the same path, so only the
    // ids s1 and s2 tell their events apart.
    answer(fileWatchChannels.subscribe, () => ({
      success: true as const,
      subscriptionId: `s${++count}`,
    }));
    const first = vi.fn();
    const second = vi.fn();
    const handle = await bridge.watchFile('/a', first);
    await bridge.watchFile('/a', second);
    emit(fileWatchChannels.changed, { subscriptionId: 's2', kind: 'change' });
    expect(first).not.toHaveBeenCalled();
    expect(second.mock.calls).toEqual([[{ subscriptionId: 's2', kind: 'change' }]]);
    handle.unsubscribe();
    // The listener of s2 must remain when s1 ends.
    expect(listenerCount(fileWatchChannels.changed)).toBe(1);
    expect(sent.at(-1)).toEqual({ channel: 'file-watch:unsubscribe', args: ['s1'] });
  });

  it("fail with the main process's error message, or with a default message if the main process sent none", async () => {
    const { bridge, answer, listenerCount } = createFakeDesktopBridge();
    answer(fileWatchChannels.subscribe, () => ({
      success: false as const,
      error: 'Not a project file.',
    }));
    await expect(bridge.watchFile('/x', vi.fn())).rejects.toThrow('Not a project file.');
    answer(PROJECT_SOURCE_IPC.projectWatchSubscribe, () => ({
      success: false as const,
      error: '',
    }));
    await expect(bridge.watchProject('/x', vi.fn())).rejects.toThrow('Failed to watch project: /x');
    answer(PROJECT_SOURCE_IPC.gitActionViewSubscribe, () => ({
      success: false as const,
      error: '',
    }));
    await expect(bridge.subscribeGitActionView({}, vi.fn())).rejects.toThrow(
      'Failed to subscribe to Git action state.',
    );
    // The caller gets no handle if the subscription is refused, and so couldn't remove a listener
    // that was left behind.
    expect(listenerCount(fileWatchChannels.changed)).toBe(0);
    expect(listenerCount(PROJECT_SOURCE_IPC.gitActionViewEvent)).toBe(0);
  });

  it('receive all git status updates in order, even if one arrives before the subscription is complete', async () => {
    const { bridge, answer, emit } = createFakeDesktopBridge();
    const emitSnapshot = (subscriptionId: string, scopeKey: string) =>
      emit(PROJECT_SOURCE_IPC.gitActionViewEvent, {
        subscriptionId,
        scopeKey,
      } as GitActionViewEvent);
    // Emits both events while the request is still being answered, when the bridge can't know its
    // id yet. It has to keep them until then, and drop the one for "other".
    answer(PROJECT_SOURCE_IPC.gitActionViewSubscribe, () => {
      emitSnapshot('other', 'x');
      emitSnapshot('mine', 'early');
      return { success: true as const, subscriptionId: 'mine' };
    });
    const listener = vi.fn();
    await bridge.subscribeGitActionView({}, listener);
    emitSnapshot('mine', 'late');
    // The listener gets the events without the subscription id.
    expect(listener.mock.calls).toEqual([[{ scopeKey: 'early' }], [{ scopeKey: 'late' }]]);
  });
});

describe('events of the GitHub connection', () => {
  it('reach the page only if their data is valid', () => {
    const { bridge, emit } = createFakeDesktopBridge();
    const provider = vi.fn();
    bridge.githubIntegration.onSourceProviderChanged(provider);
    // The last value is valid and follows invalid ones, which shows that a rejected event doesn't
    // end the subscription.
    for (const value of ['github', 'gitlab', undefined, 'vostrel']) {
      emit(PROJECT_SOURCE_IPC.githubSourceProviderChanged, value);
    }
    expect(provider.mock.calls).toEqual([['github'], ['vostrel']]);

    const approval = {
      userCode: 'ABCD-1234',
      verificationUrl: ACTIVATION_URL,
      expiresIn: 600,
    };
    const approved = vi.fn();
    bridge.githubIntegration.onDeviceApproval(approved);
    // The first change only adds a property: the approval is accepted, and the property removed.
    // Each of the others spoils one field, often just beyond a limit: 600 is a valid `expiresIn`
    // but 601 isn't, and a single slash at the end makes the URL differ from the expected one.
    for (const change of [
      { surplus: true },
      { userCode: 'ABC' },
      { userCode: 'A'.repeat(33) },
      { userCode: 'ABCD 123' },
      { verificationUrl: `${ACTIVATION_URL}/` },
      { expiresIn: 0 },
      { expiresIn: 601 },
    ]) {
      emit(PROJECT_SOURCE_IPC.githubDeviceApproval, { ...approval, ...change });
    }
    expect(approved.mock.calls).toEqual([[approval]]);
  });
});
