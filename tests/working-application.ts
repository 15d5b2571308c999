import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, vi } from 'vitest';
import {
  makeRepository,
  setGitIdentity,
} from '../app/features/project-source/main/project-fixture';
import { REHEARSAL_MODEL_ID } from '../local/runtime-link';
import { TestApplication, TestCloud } from './application-fixture';
import { eventually, WAIT } from './eventually';
import { findProcesses } from './find-processes';
import { openNewChat } from './sidebar-steps';
import {
  addCollaborator,
  bindProject,
  type CloudClient,
  callBridge,
  createCloudClient,
  signIn,
} from './signed-in-window';

const MODEL = { provider: 'openrouter', model_id: REHEARSAL_MODEL_ID };

interface Question {
  toolName: string;
  command: string;
  reason: string;
  requestId: string;
  conversationId: string;
  choices: { choiceId: string; label: string }[];
}

/** The real application with a signed-in user, and with a project in which agents can work. */
export class WorkingApplication {
  private constructor(
    readonly cloud: TestCloud,
    readonly application: TestApplication,
    readonly ask: CloudClient,
    readonly project: string,
    public page: Page,
    readonly checkout: { id: string; checkout_binding_id: string },
  ) {}

  /** Starts the application for one test, or for all tests of a file if each of them uses its own chats. */
  static async start(
    prepare: (project: string) => Promise<void> = async () => {},
    env: Record<string, string> = {},
  ): Promise<WorkingApplication> {
    const cloud = await TestCloud.start(env);
    const application = await TestApplication.start(cloud.address, env);
    try {
      const project = join(application.home, 'shop');
      await mkdir(project);
      await prepare(project);
      const page = await application.page();
      // Waits until the sign-in page is displayed. The window is empty at first, and the calls that `bindProject` sends
      // to the page would be lost.
      await page.getByRole('button', { name: 'Continue with GitHub' }).waitFor();
      const ask = await createCloudClient(cloud);
      const bound = (await bindProject(page, ask, project)) as WorkingApplication['checkout'];
      await signIn(application, cloud);
      const working = new WorkingApplication(cloud, application, ask, project, page, bound);
      await working.isReady();
      return working;
    } catch (error) {
      console.log(application.output);
      await application.remove();
      await cloud.stop();
      throw error;
    }
  }

  /** Starts the application with a repository and an open new chat, in which agents need no permissions. */
  static async startInRepository(): Promise<WorkingApplication> {
    const working = await WorkingApplication.start(async (folder) => {
      await makeRepository(folder);
      await setGitIdentity(folder);
    });
    const settings = JSON.stringify({ permissionMode: 'full_access' });
    await working.page.evaluate(`localStorage.setItem('vostrel.modelSelection.v1', '${settings}')`);
    await openNewChat(working.page, 'Full access');
    return working;
  }

  call = <Answer = Record<string, unknown>>(member: string, ...args: unknown[]) =>
    callBridge<Answer>(this.page, member, ...args);

  isReady = () =>
    vi.waitFor(async () => {
      expect(await this.call('getStatus')).toMatchObject({ runtimeConnected: true });
      const file = join(this.project, 'any');
      const { error } = await this.call('statProjectFile', file);
      expect(error).not.toContain('outside the registered');
    }, WAIT);

  async restart(): Promise<void> {
    // Stops the running application first. Otherwise, the new instance would hand its command line to the running one
    // and exit.
    await this.application.stop();
    await this.application.resume();
    this.page = await this.application.page();
    await this.isReady();
  }

  async newChat(
    permission_mode = 'full_access',
    model = MODEL,
    project = this.checkout,
  ): Promise<string> {
    const conversation = await this.ask('POST', '/chat/conversations', {
      project_id: project.id,
      checkout_binding_id: project.checkout_binding_id,
      model_selection: model,
      permission_mode,
    });
    return String(conversation.id);
  }

  submit = (
    conversationId: string,
    message: string,
    clientMessageId = message,
    modelSelection = MODEL,
  ) =>
    this.call('sidecar.submitPrompt', { conversationId, message, clientMessageId, modelSelection });

  /** Waits until exactly one permission request from an agent is pending, and returns this request. */
  question = (): Promise<Question> =>
    vi.waitFor(async () => {
      const { prompts } = await this.call<{ prompts: Question[] }>('getPermissionSnapshot');
      expect(prompts).toHaveLength(1);
      return prompts[0] as Question;
    }, WAIT);

  allowOnce = () => this.allow('Allow once');

  /** Answers the current permission request with the button that has this label. */
  async allow(name: string): Promise<void> {
    const { requestId, conversationId, choices } = await this.question();
    const choiceId = choices.find(({ label }) => label === name)?.choiceId;
    const decision = { requestId, allowed: true, reason: name, choiceId };
    const answer = await this.call('respondToPermission', requestId, conversationId, decision);
    expect(answer).toEqual({ success: true });
  }

  /** Waits until this application has an agent runtime, other than the killed one, and returns its process ID. */
  findRuntimeProcess = (killed?: number): Promise<number> =>
    eventually(async () => {
      const { userDataFolder } = this.application;
      const own = await findProcesses(`VOSTREL_DESKTOP_PROFILE_ID=${userDataFolder}`, 'environ');
      const runtimes = await findProcesses('agent-runtime.js\0--socket-path');
      const running = own.find((id) => id !== killed && runtimes.includes(id));
      if (running === undefined) throw new Error('No agent runtime is running.');
      return running;
    });

  addCollaborator = () => addCollaborator(this.cloud, this.ask, this.checkout);

  /** Returns the pull requests of a project on Vostrel Git. */
  async pullRequests(project_id: string) {
    const answer = await this.ask('POST', '/forge/pull-requests', {
      project_id,
      action: 'list',
      state: 'all',
    });
    return answer.items as unknown as { head: { sha: string }; merged: boolean }[];
  }

  /** Returns the folder in which a chat works, according to the cloud service. */
  async getChatFolder(conversationId: string): Promise<string> {
    const { metadata } = await this.ask('GET', `/chat/conversations/${conversationId}`);
    const { git } = metadata as unknown as { git?: { resolved_project_path: string } };
    return git?.resolved_project_path ?? this.project;
  }

  async stop(): Promise<void> {
    await this.application.remove();
    await this.cloud.stop();
  }
}
