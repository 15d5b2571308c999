import { mkdtemp, realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import type { TurnReport } from '../local/runtime-link';
import { LoopbackService, StartedRuntime } from './agent-runtime-fixture';
import { LoopbackProviders, type Script } from './loopback-providers';

const KEY = 'sk-a-provider-key-that-nobody-may-see';

export interface TestFile {
  filename: string;
  mime_type: string;
  content: Buffer;
}

/** The real runtime in a project of its own, with copies of the service and of the providers. */
export class AgentAtWork {
  #prompts = 0;

  private constructor(
    readonly project: string,
    readonly service: LoopbackService,
    readonly providers: LoopbackProviders,
    readonly runtime: StartedRuntime,
    readonly stateFolder: string,
  ) {}

  static async start(
    script: Script,
    environment: Record<string, string> = {},
    additionalTools: Record<string, unknown>[] = [],
  ): Promise<AgentAtWork> {
    const newFolder = async (name: string) => realpath(await mkdtemp(join(tmpdir(), name)));
    const project = await newFolder('agent-project-');
    const state = await newFolder('agent-state-');
    const service = new LoopbackService();
    await service.start();
    service.conversations.set('c1', { folder: project, attachments: [] });
    const providers = new LoopbackProviders(script);
    const runtime = await StartedRuntime.start({
      ...(await providers.start()),
      VOSTREL_USER_DATA_PATH: state,
      ...environment,
    });
    const providerSecrets = { anthropic: KEY, openai: KEY, openrouter: KEY };
    await runtime.configure(service, { paths: [project], providerSecrets, additionalTools });
    return new AgentAtWork(project, service, providers, runtime, state);
  }

  /** The end of the turn that a prompt begins. */
  async ask(message: string, provider = 'anthropic', files: TestFile[] = []): Promise<TurnReport> {
    const command = `m${++this.#prompts}`;
    const attached = files.map((file, place) => ({
      attachment_id: `att_${command}_${place}`,
      ...file,
    }));
    this.service.conversations.get('c1')?.attachments?.push(...attached);
    await this.runtime.submit('c1', command, message, {
      modelSelection: { provider, model_id: provider },
      attachmentFilenames: attached.map(({ attachment_id }) => attachment_id),
    });
    return await this.service.ending(command);
  }

  async stop(): Promise<void> {
    await this.runtime.stop();
    await this.service.stop();
    this.providers.stop();
    for (const folder of [this.project, this.stateFolder]) {
      await removeFolderWithRetries(folder);
    }
  }
}

/** What the user reads at the end of a turn. */
export const answerOf = ({ units }: TurnReport): string =>
  units
    .map(({ data }) => data as { kind?: string; scope?: string; data?: { content?: string } })
    .flatMap(({ kind, scope, data }) =>
      kind === 'markdown' && scope === 'final' ? (data?.content ?? '') : [],
    )
    .join('\n\n');
