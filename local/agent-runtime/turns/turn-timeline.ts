import { getPromptTextAsSent } from '../../../base/common/sent-prompt-text';
import type { MessageUnit, TurnError } from '../../runtime-link';

export type CallStatus = 'running' | 'completed' | 'failed' | 'canceled' | 'interrupted';
export type BlockStatus = 'running' | 'paused' | 'completed' | 'canceled' | 'steered' | 'failed';

/** A tool call as the transcript shows it. */
export interface DisplayedToolCall {
  tool_call_id: string;
  tool_name: string;
  status: CallStatus;
  display_verb: string;
  display_target: string;
  status_text?: string;
  activity_label?: string;
  summary?: string;
  raw_arguments_text?: string;
  raw_result_excerpt?: string;
  raw_error_excerpt?: string;
}

interface TraceGroup {
  group_id: string;
  narration: string;
  tool_calls: DisplayedToolCall[];
}

interface Block {
  block_id: string;
  kind:
    | 'assistant_trace'
    | 'markdown'
    | 'user_steer'
    | 'diff'
    | 'artifact'
    | 'wireframe_artifact'
    | 'todo_list';
  revision: number;
  order: number;
  scope: 'intermediate' | 'final';
  status: BlockStatus;
  started_at: string;
  completed_at: string | null;
  elapsed_ms: number;
  groups?: TraceGroup[];
  data?: Record<string, unknown>;
}

export interface PlanStep {
  content: string;
  status: 'pending' | 'in_progress' | 'completed';
}

const DETAILED_STEPS = 200;

/** A suggestion that the user can send as the next prompt with one click. */
export interface NextStep {
  label: string;
  prompt: string;
}

export interface HandedOverDocument {
  path: string;
  title: string;
  size: number;
}

/**
 * The assistant's message while it is being created. Text from the model is first shown as the answer. If the model
 * then calls a tool, the text becomes the narration of the step that contains this call.
 */
export class TurnTimeline {
  readonly #commandId: string;
  readonly #now: () => number;
  readonly #blocks: Block[] = [];
  #answer: Block | null = null;
  /** The group of transcript entries that belong to the current step. */
  #group: TraceGroup | null = null;
  #calling = false;
  #pause: Block | null = null;
  /** The block with the agent's plan. It is stored separately, so that it isn't mixed with the steps. */
  #plan: Block | null = null;
  #nextSteps: NextStep[] = [];
  #document: HandedOverDocument | null = null;
  #isCompleted = false;
  #opened = 0;

  constructor(commandId: string, now: () => number = Date.now) {
    this.#commandId = commandId;
    this.#now = now;
  }

  /** The text of the current step, or the finished answer. */
  get answer(): string {
    return String(this.#answer?.data?.content ?? '');
  }

  /** The last document that the agent has shown to the user in this turn. */
  get document(): HandedOverDocument | null {
    return this.#document;
  }

  write(text: string): void {
    if (this.#calling && this.#group) {
      this.#group.narration += text;
      return;
    }
    this.#answer ??= this.#open('markdown', 'final', { data: { content: '' } });
    this.#answer.data = { content: this.answer + text };
    this.#answer.revision++;
  }

  /** Adds a progress message of the model, which never becomes part of the answer. */
  addProgressText(text: string): void {
    this.#stepGroup().narration += text;
  }

  beginCalls(): TraceGroup {
    const narration = this.answer.trim();
    this.#remove(this.#answer);
    this.#answer = null;
    const group = this.#stepGroup();
    group.narration = [group.narration.trim(), narration].filter(Boolean).join('\n\n');
    this.#calling = true;
    return group;
  }

  endStep(): void {
    this.#group = null;
    this.#calling = false;
    const groups = this.#blocks.flatMap((block) => block.groups ?? []);
    for (const call of groups.at(-DETAILED_STEPS)?.tool_calls ?? []) {
      delete call.raw_arguments_text;
      delete call.raw_result_excerpt;
      delete call.raw_error_excerpt;
    }
  }

  /** Removes everything that the step has shown, because the model begins the step again. */
  restartStep(): void {
    this.#remove(this.#answer);
    this.#answer = null;
    for (const trace of this.#blocks) {
      if (!this.#group || !trace.groups?.includes(this.#group)) continue;
      trace.groups = trace.groups.filter((group) => group !== this.#group);
      trace.revision++;
      if (trace.groups.length === 0) this.#remove(trace);
      break;
    }
    this.endStep();
  }

  /** Shows why the turn is paused. Null removes the message when the turn continues. */
  pause(reason: string | null): void {
    this.#remove(this.#pause);
    this.#pause = reason
      ? this.#open('markdown', 'intermediate', { status: 'paused', data: { content: reason } })
      : null;
  }

  #stepGroup(): TraceGroup {
    if (this.#group) return this.#group;
    let trace = this.#blocks.findLast((block) => block !== this.#answer);
    if (trace?.kind !== 'assistant_trace' || trace.status !== 'running') {
      for (const block of this.#blocks) {
        if (block.status === 'running' && block !== this.#answer) this.#end(block, 'completed');
      }
      trace = this.#open('assistant_trace', 'intermediate', { groups: [] });
    }
    const groups = trace.groups ?? [];
    this.#group = {
      group_id: `${trace.block_id}:${groups.length + 1}`,
      narration: '',
      tool_calls: [],
    };
    trace.groups = [...groups, this.#group];
    trace.revision++;
    return this.#group;
  }

  #remove(block: Block | null): void {
    if (block) this.#blocks.splice(this.#blocks.indexOf(block), 1);
  }

  /** Ends the current answer, but keeps it visible, because the turn continues with another message from the user. */
  #settleAnswer(): void {
    if (!this.#answer) return;
    this.#end(this.#answer, 'steered');
    this.#answer = null;
  }

  steer(content: string): void {
    this.#settleAnswer();
    this.#nextSteps = [];
    const trace = this.#blocks.at(-1);
    if (trace?.status === 'running') this.#end(trace, 'completed');
    this.#end(this.#open('user_steer', 'intermediate', { data: { content } }), 'completed');
  }

  show(
    kind: 'markdown' | 'diff' | 'artifact' | 'wireframe_artifact',
    data: Record<string, unknown>,
  ): void {
    this.#end(this.#open(kind, 'final', { data }), 'completed');
  }

  /** Shows the current plan. */
  plan(steps: PlanStep[], summary: string): void {
    this.#plan ??= this.#create('todo_list', 'intermediate', {});
    const items = steps.map((step, index) => ({ id: String(index + 1), ...step }));
    this.#end(this.#plan, 'completed');
    const { revision } = this.#plan;
    this.#plan.data = { items, intent_summary: summary, todo_revision: revision };
  }

  suggest(steps: NextStep[]): void {
    this.#nextSteps = steps.map((step) => ({
      ...step,
      prompt: getPromptTextAsSent(step.prompt),
    }));
  }

  showDocument(document: HandedOverDocument): void {
    const isSame = ({ kind, data }: Block) => kind === 'artifact' && data?.path === document.path;
    this.#remove(this.#blocks.find(isSame) ?? null);
    this.show('artifact', { document_kind: 'doc', ...document });
    this.#document = document;
  }

  finish(status: Exclude<BlockStatus, 'running' | 'paused'>): void {
    this.pause(null);
    this.#isCompleted = status === 'completed';
    for (const block of this.#blocks) {
      if (block.status !== 'running') continue;
      for (const call of (block.groups ?? []).flatMap((group) => group.tool_calls)) {
        if (call.status !== 'running') continue;
        delete call.status_text;
        call.status = status === 'failed' ? 'failed' : 'canceled';
        if (call.status === 'canceled') call.summary = 'stopped';
      }
      this.#end(block, status);
    }
  }

  units(error: TurnError | null = null): MessageUnit[] {
    const blocks = [...(this.#plan ? [this.#plan] : []), ...this.#blocks];
    const units: MessageUnit[] = blocks.map((block) => ({
      type: 'timeline_block',
      data: structuredClone(block) as unknown as Record<string, unknown>,
    }));
    if (this.#isCompleted && this.#nextSteps.length > 0) {
      const actions = this.#nextSteps.map((step, index) => ({ id: `next-${index + 1}`, ...step }));
      units.push({ type: 'next_actions', data: { actions } });
    }
    if (error) units.push({ type: 'error', data: { ...error } });
    return units;
  }

  #open(kind: Block['kind'], scope: Block['scope'], content: Partial<Block>): Block {
    const block = this.#create(kind, scope, content);
    this.#blocks.push(block);
    return block;
  }

  #create(kind: Block['kind'], scope: Block['scope'], content: Partial<Block>): Block {
    const order = ++this.#opened;
    return {
      block_id: `${this.#commandId}:${kind}:${order}`,
      kind,
      revision: 1,
      order,
      scope,
      status: 'running',
      started_at: new Date(this.#now()).toISOString(),
      completed_at: null,
      elapsed_ms: 0,
      ...content,
    };
  }

  #end(block: Block, status: BlockStatus): void {
    const now = this.#now();
    block.status = status;
    block.completed_at = new Date(now).toISOString();
    block.elapsed_ms = now - Date.parse(block.started_at);
    block.revision++;
  }
}
