/*
 * Builds the parts of the runtime process, hands each one the others it needs, and offers the few
 * calls that affect several of them together. The field initializers run first and in order, then
 * the constructor creates the parts that need `stateFolder` or callbacks. Messages from the cloud
 * service go from `session` to `turns`, which sends back through `session.send`, while the
 * desktop's prompts go through `submission` and `requests`. The session can't connect until
 * `configure` has supplied an address.
 */
import { join } from 'node:path';
import type { ServiceToRuntime } from '../runtime-link';
import { CloudRequests } from './cloud/cloud-requests';
import { CloudSession } from './cloud/cloud-session';
import { PromptSubmission } from './cloud/prompt-submission';
import { RuntimeProof } from './cloud/runtime-proof';
import { Credentials } from './credentials';
import { EventStream } from './event-stream';
import { ChatGptSignIns } from './models/chatgpt-sign-in';
import type { AgentTool } from './tools/agent-tool';
import { AttachedTexts } from './tools/attached-texts';
import { DesktopTools } from './tools/desktop-tools';
import { createFileTools } from './tools/file-tools';
import { handOverTool } from './tools/hand-over-tool';
import { listTool } from './tools/list-tool';
import { PreviousFileContents } from './tools/previous-file-contents';
import { PermittedFolders } from './tools/project-paths';
import { searchTool } from './tools/search-tool';
import { SeenFiles } from './tools/seen-files';
import { ShellCommands } from './tools/shell-commands';
import { createShellTools } from './tools/shell-tools';
import { techStackTool } from './tools/tech-stack-tool';
import { createWireframeTools } from './tools/wireframe-tools';
import { ConversationTurns } from './turns/conversation-turns';
import { removeUnusedFiles } from './turns/memory/remove-unused-files';
import { PermissionRequests } from './turns/permission-requests';

/** Creates the parts of the agent runtime and connects them with each other. */
export class AgentRuntime {
  readonly credentials = new Credentials();
  readonly chatGptSignIns = new ChatGptSignIns(this.credentials.addSecret);
  readonly events = new EventStream((text) => this.credentials.redact(text));
  readonly permissions = new PermissionRequests(this.events);
  readonly desktopTools = new DesktopTools(this.events);
  readonly tasks: ShellCommands;
  readonly paths = new PermittedFolders();
  readonly requests: CloudRequests;
  readonly session: CloudSession;
  readonly turns: ConversationTurns;
  readonly submission: PromptSubmission;
  readonly folderTools: AgentTool[];
  readonly proof = new RuntimeProof();
  originRuntimeId = '';
  /**
   * Starts at -1 so that a request for version 0 isn't mistaken for a repeated one.
   */
  #requestedVersion = -1;

  constructor(stateFolder: string) {
    const requestCredentials = (version: number) => this.#requestCredentials(version);
    // The two objects need each other: `permissions` takes `events` in its constructor, so the
    // link back can only be set afterwards.
    this.events.listOpenRequests = () => this.permissions.listOpenQuestions();
    this.requests = new CloudRequests(this.credentials, requestCredentials);
    this.session = new CloudSession({
      credentials: this.credentials,
      proofDigest: this.proof.digest,
      // `turns` and `tasks` aren't assigned yet here. That works because `CloudSession` only
      // stores these callbacks in its constructor, and they look up the fields when they are
      // called. Calling one of them before this constructor has finished would fail.
      running: () => this.turns.running(),
      withTasks: () => this.tasks.listConversationsWithRunningTasks(),
      onChange: () => this.#sessionChanged(),
      onMessage: (message: ServiceToRuntime) => this.turns.receive(message),
      requestCredentials,
    });
    const memoryFolder = join(stateFolder, 'conversations');
    const formerFolder = join(stateFolder, 'former-contents');
    const outputFolder = join(stateFolder, 'command-output');
    const attachedFolder = join(stateFolder, 'attached-texts');
    // Deletes the agents' stored data of chats that haven't been used for 90 days. If such a chat continues, the
    // agent gets its prompts and answers from the cloud service.
    for (const folder of [memoryFolder, formerFolder, attachedFolder]) {
      void removeUnusedFiles(folder, 90);
    }
    // Nothing waits for these deletions, so a large folder doesn't delay the start.
    void removeUnusedFiles(outputFolder, 7);
    this.tasks = new ShellCommands(this.events, outputFolder);
    const redact = (text: string) => this.credentials.redact(text);
    // The file tools and the wireframe tools get the same instance, so what one group records in
    // it is there for the other.
    const seen = new SeenFiles();
    this.folderTools = [
      ...createFileTools(seen, new PreviousFileContents(formerFolder, redact)),
      listTool,
      searchTool,
      techStackTool,
      ...createShellTools(this.tasks),
      ...createWireframeTools(seen),
      handOverTool,
    ];
    this.turns = new ConversationTurns({
      linked: () => this.session.ready,
      send: (message) => this.session.send(message),
      events: this.events,
      requests: this.requests,
      credentials: this.credentials,
      chatGptSignIns: this.chatGptSignIns,
      permissions: this.permissions,
      paths: this.paths,
      workingFolders: new Set(),
      memory: {
        folder: memoryFolder,
        redact,
        log: (message) => this.log(message),
      },
      attachedTexts: new AttachedTexts(attachedFolder, redact),
      folderTools: this.folderTools,
      tasks: this.tasks,
      desktopTools: () => this.desktopTools.tools,
      callDesktop: (...call) => this.desktopTools.call(...call),
      // Read anew on each call, because the session gets its runtime ID and generation only when
      // it registers, and they can change with each new registration.
      identity: () => ({
        origin_runtime_id: this.session.state.runtimeId,
        runtime_generation: this.session.state.generation,
        process_epoch: this.proof.processEpoch,
      }),
      log: (message) => this.log(message),
    });
    this.submission = new PromptSubmission({
      requests: this.requests,
      accountId: () => this.credentials.current.accountId,
      originRuntimeId: () => this.originRuntimeId,
      rememberCheckoutState: (commandId, state) =>
        this.turns.rememberCheckoutState(commandId, state),
    });
  }

  configure(apiBaseUrl: string, originRuntimeId: string): void {
    this.originRuntimeId = originRuntimeId;
    // Removes all slashes at the end, because request paths such as the one in `PromptSubmission`
    // start with their own.
    this.requests.baseUrl = apiBaseUrl.replace(/\/+$/, '');
    this.session.configure(apiBaseUrl, originRuntimeId);
  }

  log(message: string): void {
    console.log(this.credentials.redact(`[agent-runtime] ${message}`));
  }

  async stop(): Promise<void> {
    // The session goes first: in the phase `stopping` it refuses to connect again, so the link
    // stays closed while the tasks are being stopped.
    this.session.stop();
    await this.tasks.stopAll();
  }

  #sessionChanged(): void {
    const { phase, reasonCode, attempt } = this.session.state;
    this.log(`session ${phase}${reasonCode ? ` (${reasonCode})` : ''}, attempt ${attempt}`);
    this.events.emit({ type: 'sidecar.runtime_status' });
  }

  /** Asks the desktop for credentials that are newer than this version. Asks only once for each version. */
  #requestCredentials(version: number): void {
    // `requests` and `session` share this method. If three requests fail with version 4 at the
    // same time, the first one emits the event and the other two return here. Only the latest
    // version is remembered.
    if (version === this.#requestedVersion) return;
    this.#requestedVersion = version;
    this.events.request({ type: 'sidecar.backend_auth_required', credentialVersion: version });
  }
}
