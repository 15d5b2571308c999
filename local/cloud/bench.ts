/** Benchmarks the built service from outside, with a data folder of its own: `npm run bench:cloud`. */
import { spawn } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { Centrifuge } from 'centrifuge';
import WebSocket from 'ws';
import { RUNTIME_LINK_PATH, type RuntimeToService, type ServiceToRuntime } from '../runtime-link';
import { FIRST_TABLES } from './tables/first-tables';
import { openDatabase } from './tables/open-database';

const TURNS = 100;
/**
 * With TURNS_OF_CHAT this makes 2,000 × 200 = 400,000 stored turns for the search measurement.
 */
const CHATS = 2_000;
const TURNS_OF_CHAT = 200;
const COMMANDS = 3_000;
const REPORTS = 100;
/** The number of concurrent requests in the measurement of commands per second. */
const SENDERS = 32;

/**
 * Sorts a copy, so the caller's list keeps its order. With an even count it takes the upper of the
 * two middle values, such as index 25 of 50. An empty list yields NaN.
 */
const median = (values: number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

/** Starts the built service, and waits until it prints its address. */
async function startService(folder: string) {
  // The path is relative, so the benchmark must run from the root of the repository, after a
  // release build.
  const program = join('dist', 'release', 'local', 'cloud.js');
  const child = spawn(process.execPath, [program, '--data', folder, '--mode', 'test'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // Listens for the exit from the beginning, because both a failed start and `stop` rely on this
  // promise, and the event occurs only once.
  const ended = new Promise<void>((resolve) => child.once('exit', () => resolve()));
  const address = await new Promise<string>((resolve, reject) => {
    // The first line of the output must be JSON with an `address`; later lines are not parsed.
    createInterface({ input: child.stdout }).once('line', (line) => {
      resolve((JSON.parse(line) as { address: string }).address);
    });
    // Without this, a service that ends before printing its address would leave the caller waiting
    // forever. After a successful start, the late rejection has no effect, because the promise is
    // already resolved.
    void ended.then(() => reject(new Error('The service did not start.')));
  });
  return {
    address,
    // Resolves only when the process has ended, so that the caller can then delete the data
    // folder.
    stop() {
      child.kill();
      return ended;
    },
  };
}

/** Signs in as the host. Returns a session that can send requests to the service. */
async function signIn(address: string) {
  const request = async <Answer>(
    method: string,
    path: string,
    body?: unknown,
    token?: string,
  ): Promise<Answer> => {
    const response = await fetch(address + path, {
      method,
      headers: {
        'Content-Type': 'application/json',
        ...(token ? { Authorization: `Bearer ${token}` } : {}),
      },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    // Turns every unsuccessful status into an error, so that a refused request cannot pass as a
    // fast one in a measurement.
    if (!response.ok) throw new Error(`${path}: ${response.status} ${await response.text()}`);
    return response.json() as Promise<Answer>;
  };
  // The only request without a token. The session's `call` adds the token obtained here to all
  // later ones.
  const { access_token: token } = await request<{ access_token: string }>(
    'POST',
    '/auth/dev-login',
    { profile: 'host' },
  );
  return {
    address,
    token,
    call: <Answer>(method: string, path: string, body?: unknown) =>
      request<Answer>(method, path, body, token),
  };
}
type Session = Awaited<ReturnType<typeof signIn>>;

async function newConversation(session: Session): Promise<string> {
  const { id } = await session.call<{ id: string }>('POST', '/chat/conversations', {
    model_selection: { provider: 'anthropic', model_id: 'bench' },
    default_coding_executor: 'claude',
    permission_mode: 'full_access',
  });
  return id;
}

/**
 * 6 × 49 = 294 characters.
 */
const PROMPT = 'Rename the setting and mend what the tests find. '.repeat(6);

/**
 * The callers number their command ids, so that no id occurs twice in a conversation.
 */
const send = (session: Session, conversationId: string, commandId: string, content = PROMPT) =>
  session.call('POST', `/agents/conversation-actors/${conversationId}/commands`, {
    command: { command_id: commandId, kind: 'send', content },
  });

/** The content of a typical answer: some steps, followed by two screens of text. */
const answerUnits = [
  ...Array.from({ length: 4 }, (_, order) => ({
    type: 'timeline_block',
    data: {
      block_id: `trace-${order}`,
      kind: 'assistant_trace',
      revision: 1,
      order,
      scope: 'intermediate',
      status: 'completed',
      groups: [{ group_id: `g-${order}`, narration: 'Reading the tests.', tool_calls: [] }],
    },
  })),
  {
    type: 'timeline_block',
    data: {
      block_id: 'answer',
      kind: 'markdown',
      revision: 1,
      order: 4,
      scope: 'final',
      status: 'completed',
      data: { content: 'The setting has its new name everywhere. '.repeat(75) },
    },
  },
];

/** Connects an agent runtime that completes each turn immediately, until `answers` is set to false. */
async function connectRuntime(session: Session) {
  const socket = new WebSocket(session.address.replace('http', 'ws') + RUNTIME_LINK_PATH, {
    headers: { Authorization: `Bearer ${session.token}` },
  });
  await new Promise((resolve, reject) => {
    socket.once('open', resolve);
    socket.once('error', reject);
  });
  const sendMessage = (message: RuntimeToService) => socket.send(JSON.stringify(message));
  // The measurements change `answers` and `onStored` while the connection is open. The message
  // listener reads both from this object for each message, so a change applies from the next
  // message on.
  const runtime = {
    answers: true,
    close: () => socket.close(),
    onStored: (_id: string) => {},
    sendMessage,
  };
  // The listener must be attached before the registration is sent; otherwise the reply could
  // arrive unheard, and the wait below would never end.
  const registered = new Promise<void>((resolve) => {
    socket.on('message', (data) => {
      const message = JSON.parse(String(data)) as ServiceToRuntime;
      if (message.type === 'registered') resolve();
      if (message.type === 'turn.stored') runtime.onStored(message.command_id);
      // While `answers` is false, started turns stay open, and a measurement can report on them
      // itself.
      if (message.type !== 'turn.start' || !runtime.answers) return;
      const { conversation_id, command_id } = message.command;
      // A single report with revision 1 contains the whole answer of five units and completes the
      // turn.
      const report = { conversation_id, command_id, revision: 1, units: answerUnits };
      sendMessage({
        type: 'turn.report',
        report: { ...report, status: 'completed', error: null, metadata: {} },
      });
    });
  });
  sendMessage({ type: 'register', origin_runtime_id: 'bench', running: [] });
  await registered;
  return runtime;
}

async function measureProjection(
  session: Session,
  runtime: Awaited<ReturnType<typeof connectRuntime>>,
): Promise<number> {
  const conversationId = await newConversation(session);
  for (let turn = 0; turn < TURNS; turn += 1) {
    // Replaces the callback before sending the command, because the runtime may answer, and the
    // service may store the report, before the response to the command arrives.
    const stored = new Promise<void>((resolve) => {
      runtime.onStored = () => resolve();
    });
    await send(session, conversationId, `turn-${turn}`);
    // Waits for each turn to be stored before the next command, so that all turns have their
    // answers when the reading is timed.
    await stored;
  }
  const times: number[] = [];
  for (let round = 0; round < 50; round += 1) {
    const start = performance.now();
    const path = `/agents/conversation-actors/${conversationId}/projection?limit=${TURNS}`;
    const { commands } = await session.call<{ commands: unknown[] }>('GET', path);
    times.push(performance.now() - start);
    // A projection with fewer turns would be faster and make the result meaningless, so the
    // benchmark stops instead.
    if (commands.length !== TURNS) throw new Error(`${commands.length} turns instead of ${TURNS}`);
  }
  return median(times);
}

/** Subscribes to a conversation's channel, as the window does. */
async function watch(session: Session, conversationId: string) {
  const client = new Centrifuge(`${session.address.replace('http', 'ws')}/connection/websocket`, {
    websocket: WebSocket,
    // The websocket needs a token of its own, which the client requests with the session's access
    // token.
    getToken: async () =>
      (await session.call<{ token: string }>('POST', '/auth/centrifugo-token')).token,
  });
  client.connect();
  const channel = client.newSubscription(`chat:conversation:${conversationId}`);
  channel.subscribe();
  // Fails if the subscription is not active within five seconds. Publications sent before that
  // moment could be missed, so no measurement may begin earlier.
  await channel.ready(5_000);
  return { channel, close: () => client.disconnect() };
}

/** Measures the time from sending a command until a subscriber receives the resulting change. */
async function measureFrames(session: Session): Promise<number> {
  // Expects `runtime.answers` to be false. Otherwise, publications about an answer could be
  // mistaken for the change that the next command causes.
  const conversationId = await newConversation(session);
  const { channel, close } = await watch(session, conversationId);
  const times: number[] = [];
  for (let round = 0; round < 200; round += 1) {
    const frame = new Promise((resolve) => channel.once('publication', resolve));
    const start = performance.now();
    // Does not wait for the response here, because the publication may arrive first and must be
    // timed on its own. The response is awaited after the time is taken, so that rounds do not
    // overlap.
    const accepted = send(session, conversationId, `frame-${round}`);
    await frame;
    times.push(performance.now() - start);
    await accepted;
  }
  close();
  return median(times);
}

/**
 * Measures how long the service takes to store each update of an answer that an agent is writing, and how much data a
 * subscriber receives.
 */
async function measureAnswer(
  session: Session,
  runtime: Awaited<ReturnType<typeof connectRuntime>>,
  prompt: string,
): Promise<{ time: number; megabytes: number }> {
  const conversation_id = await newConversation(session);
  const { channel, close } = await watch(session, conversation_id);
  let receivedBytes = 0;
  channel.on('publication', ({ data }) => {
    // Counts the characters of the data when serialized again, without the protocol's own framing.
    receivedBytes += JSON.stringify(data).length;
  });
  // The runtime must not answer by itself here, because the loop below sends all reports for this
  // command.
  await send(session, conversation_id, 'answered', prompt);
  // Ten copies of the five units make 50 units with about 30,000 characters of final text. Each
  // report carries all of them again; only the revision and, at the end, the status change.
  const units = Array.from({ length: 10 }, () => answerUnits).flat();
  const times: number[] = [];
  for (let revision = 1; revision <= REPORTS; revision += 1) {
    const stored = new Promise<void>((resolve) => {
      runtime.onStored = () => resolve();
    });
    const start = performance.now();
    // Revisions 1 to 99 are still streaming; revision 100 completes the turn.
    const status = revision < REPORTS ? 'streaming' : 'completed';
    const turn = { conversation_id, command_id: 'answered', error: null, metadata: {} };
    runtime.sendMessage({ type: 'turn.report', report: { ...turn, revision, status, units } });
    await stored;
    times.push(performance.now() - start);
  }
  // Gives the last updates time to reach the subscriber, so that they are counted, too.
  await session.call('GET', '/health');
  close();
  return { time: median(times), megabytes: receivedBytes / 1e6 };
}

/** Measures how many commands per second the service accepts from concurrent clients. */
async function measureCommands(session: Session): Promise<number> {
  const conversationId = await newConversation(session);
  let sent = 0;
  const start = performance.now();
  await Promise.all(
    Array.from({ length: SENDERS }, async () => {
      // No `await` separates the check from the increment, so two senders can never take the same
      // number. Exactly 3,000 commands are sent, from command-1 to command-3000.
      while (sent < COMMANDS) {
        sent += 1;
        await send(session, conversationId, `command-${sent}`);
      }
    }),
  );
  // Counts the time until the last response. For example, 3,000 commands in 2,500 ms yield 1,200
  // per second.
  return COMMANDS / ((performance.now() - start) / 1000);
}

/**
 * The 17 consonants and 7 vowels have no common divisor, so the ranks 0 to 118 yield 119 different
 * syllables. `word` depends on both lengths. The letters outside ASCII make the search deal with
 * other scripts and with upper and lower case.
 */
const CONSONANTS = 'bdfgklmnprstvzßшЖ';
const VOWELS = 'aeiouÄя';

/**
 * Generates text in which words are as common or rare as in a natural language. The same number always yields the same
 * text.
 */
function proseOf(number: number, words: number): string {
  // Adds 1 because a seed of 0 would stay 0 forever. The products below stay far under 2^53, so
  // they are exact, and the sequence is the same on every computer.
  let seed = number + 1;
  const next = (range: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % range;
  };
  // Writes the rank in base 119, lowest digit first, with one syllable for each digit. Rank 1 is
  // "de"; rank 119 is "ba" followed by the word of rank 1, thus "bade". Ranks below 20,000 have at
  // most three syllables.
  const word = (rank: number): string =>
    (CONSONANTS[rank % 17] ?? '') +
    (VOWELS[rank % 7] ?? '') +
    (rank < 119 ? '' : word(Math.floor(rank / 119)));
  // The inner call draws an upper limit from 1 to 20,000, and the outer one a rank below it. Low
  // ranks fit under almost every limit, so they are common, while high ranks are rare.
  return Array.from({ length: words }, () => word(next(next(20_000) + 1))).join(' ');
}

/**
 * Fills the database with chats in the format of the service's first version. Writes directly to the database, because
 * creating these chats through the service would take an hour.
 */
function fillChats(folder: string): void {
  // Creates only the first version's tables, so that the migration is left to the service's first
  // start, which is timed.
  const database = openDatabase(join(folder, 'cloud.db'), [FIRST_TABLES]);
  // One transaction spans all inserts until the COMMIT below, because committing each of the
  // 400,000 turns separately would be far slower.
  database.exec(`BEGIN;
    INSERT INTO accounts (id, profile, primary_email) VALUES ('bench', 'host', 'host@vostrel.localhost')`);
  const addChat = database.prepare(
    `INSERT INTO conversations (id, host_id, title, status, permission_mode, metadata, created_at, updated_at)
     VALUES (?, 'bench', ?, 'active', 'ask_first', '{}', '2026-01-01T00:00:00Z', '2026-01-01T00:00:00Z')`,
  );
  const addTurn = database.prepare(
    `INSERT INTO conversation_commands (conversation_id, command_id, actor_sequence, execution_sequence, state,
       published, user_message_id, assistant_message_id, prompt, answer, record)
     VALUES (?, ?, ?, ?, 'processed', 1, 'asked', 'answered', ?, ?, '{}')`,
  );
  for (let chat = 0; chat < CHATS; chat += 1) addChat.run(`chat-${chat}`, proseOf(chat, 5));
  // Adds one turn to every chat in each round, so that a chat's turns are spread over the database, as in real use.
  for (let turn = 0; turn < TURNS_OF_CHAT; turn += 1) {
    for (let chat = 0; chat < CHATS; chat += 1) {
      // Turn 3 of chat 5 has the number 3 × 2,000 + 5 = 6,005. Its prompt uses text 12,010 and its
      // answer text 12,011, so no two prompts or answers share a number.
      const turnNumber = turn * CHATS + chat;
      const [prompt, answer] = [proseOf(2 * turnNumber, 15), proseOf(2 * turnNumber + 1, 100)];
      addTurn.run(`chat-${chat}`, `turn-${turn}`, turn, turn, prompt, answer);
    }
  }
  database.exec('COMMIT');
  // Must happen before the service opens the same file.
  database.close();
}

/** Measures how long searches take, and the longest time that another request had to wait during a search. */
async function measureSearch(
  session: Session,
): Promise<{ times: number[]; longestOtherRequest: number }> {
  const times: number[] = [];
  let longestOtherRequest = 0;
  // The queries differ in how they match. "leki" is the word of rank 22 + 72 × 119 = 8,590,
  // whereas "zebra crossing" cannot occur, because the generated syllables never contain two
  // consonants in a row. "ЖЯLE" differs in case from the generated "Жяle".
  for (const query of ['leki', 'ßÄ', 'zebra crossing', 'Жя po', 'de fi go la ni', 'ЖЯLE']) {
    const searchStart = performance.now();
    let isSearching = true;
    const search = session.call('POST', '/chat/search', { query }).then(() => {
      isSearching = false;
      times.push(performance.now() - searchStart);
    });
    // Sends one small request after another until the search has ended. `/health` reads no data
    // and is answered before the routes that use the database, so a long wait means that the
    // search is blocking the whole service.
    while (isSearching) {
      const requestStart = performance.now();
      await session.call('GET', '/health');
      longestOtherRequest = Math.max(longestOtherRequest, performance.now() - requestStart);
    }
    await search;
  }
  return { times, longestOtherRequest };
}

const print = (name: string, value: number, unit: string) =>
  console.log([name, value.toFixed(1), unit].join('\t'));

/** Measures the migration and the search of a database with many chats. */
async function benchSearch(): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'vostrel-bench-'));
  try {
    fillChats(folder);
    const start = performance.now();
    // The time covers the start of the process up to its printed address. Filling the database is
    // not included.
    const service = await startService(folder);
    print('first-start-with-old-chats', (performance.now() - start) / 1000, 's');
    const { times, longestOtherRequest } = await measureSearch(await signIn(service.address));
    print(`search-${CHATS}-chats-of-${TURNS_OF_CHAT}`, median(times), 'ms');
    print('slowest-search', Math.max(...times), 'ms');
    print('answer-while-searching', longestOtherRequest, 'ms');
    await service.stop();
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

const folder = await mkdtemp(join(tmpdir(), 'vostrel-bench-'));
const service = await startService(folder);
try {
  const session = await signIn(service.address);
  const runtime = await connectRuntime(session);
  print(`projection-${TURNS}-turns`, await measureProjection(session, runtime), 'ms');
  // From here on, turns must stay unanswered: `measureFrames` waits for changes caused by commands
  // alone, and `measureAnswer` writes its own reports. `measureProjection` needs the answers and
  // therefore comes first.
  runtime.answers = false;
  print('frame-latency', await measureFrames(session), 'ms');
  print('commands-per-second', await measureCommands(session), '1/s');
  for (const [name, prompt] of [
    ['usual', PROMPT],
    ['1-MB', 'x'.repeat(1e6)],
  ] as const) {
    // The large prompt of a million characters stays below the service's limit of 4 MB for JSON
    // bodies. Comparing both results shows whether the length of the prompt affects the cost of
    // each report.
    const { time, megabytes } = await measureAnswer(session, runtime, prompt);
    print(`report-after-${name}-prompt`, time, 'ms');
    print(`${REPORTS}-reports-heard-after-${name}-prompt`, megabytes, 'MB');
  }
  runtime.close();
} finally {
  // Waits for the process to end before deleting the folder that it writes to.
  await service.stop();
  await rm(folder, { recursive: true, force: true });
}
// Runs after the first service has ended, with a new folder and process, so that the two do not
// compete for the computer.
await benchSearch();
