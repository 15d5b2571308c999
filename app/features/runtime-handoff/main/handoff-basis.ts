import { realpath } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { createFence } from '../../../../base/common/fence';
import type { SourceStorageProvider } from '../../project-source/contract/custody';
import type { RuntimeHandoffStartRequest } from '../contract/runtime-handoff';
import { callHandoffService } from './call-handoff-service';
import type { HandoffAccount } from './handoff-account';
import {
  type HandoffContext,
  projectSourceProvider,
  type ReadRoute,
  readHandoffContext,
} from './handoff-context';
import type { RuntimeHandoffIpcOptions } from './handoff-options';

/** The chat, project and checkout that are being handed over. They must not change until the handoff ends. */
export class HandoffBasis {
  checkout = '';
  context!: HandoffContext;
  provider!: SourceStorageProvider;
  private isCompact = false;
  private isUnchanged = () => true;

  constructor(
    private readonly options: RuntimeHandoffIpcOptions,
    private readonly request: RuntimeHandoffStartRequest,
    private readonly account: HandoffAccount,
  ) {}

  private readRoute: ReadRoute = async (path) => {
    const accessToken = await this.account.token('Sign in before completing GitHub preparation.');
    const { ok, body } = await callHandoffService(this.options.apiBaseUrl, path, {
      operation: 'Project verification',
      accessToken,
    });
    if (ok) return body;
    throw new Error('Could not verify this chat project. Refresh and retry.');
  };

  async read(knownProjectId?: string): Promise<void> {
    this.context = await readHandoffContext(this.readRoute, this.request.conversationId, {
      isCompact: this.isCompact,
      knownProjectId,
    });
    const choice = await this.options.getSourceStorageProvider();
    this.provider = projectSourceProvider(this.context.project, choice);
  }

  /** Records the current user, project, base branch and git host, so that `assertCurrent` can detect a change. */
  note(): void {
    this.isUnchanged = createFence(
      () => this.context.userId,
      () => this.context.projectId,
      () => this.context.baseBranch,
      () => this.context.project.repository_full_name,
      () => this.provider,
      this.options.getManagedAccountId,
    );
  }

  /** Throws if the chat's project or folder has changed. Call this before each step that changes something. */
  assertCurrent = async (): Promise<void> => {
    await this.read(this.context.projectId);
    if (!this.isUnchanged()) {
      throw new Error('The chat project changed during preparation. Refresh and retry.');
    }
    const { getProjectPathForConversation, isProjectRootRegistered } = this.options;
    const bound = await getProjectPathForConversation(this.request.conversationId);
    const currentFolder = bound && (await realpath(bound).catch(() => null));
    if (currentFolder !== this.checkout || !isProjectRootRegistered(this.checkout)) {
      throw new Error('The chat checkout binding changed. Refresh and retry.');
    }
  };

  /**
   * Loads the chat's project and finds its checkout. With `isCompact`, sends a single request instead of several if the
   * cloud service supports this.
   */
  async find(isCompact: boolean): Promise<void> {
    this.isCompact = isCompact;
    await this.read();
    this.note();
    const { conversationId, projectPath } = this.request;
    const bound = await this.options.getProjectPathForConversation(conversationId);
    if (!bound || !isAbsolute(bound)) {
      throw new Error('The conversation checkout is unavailable on this computer.');
    }
    this.checkout = await realpath(bound);
    if ((await realpath(projectPath)) !== this.checkout) {
      throw new Error('This checkout is not the chat project checkout. Refresh and retry.');
    }
  }
}
