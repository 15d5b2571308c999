/*
 * Checks generated protobuf codecs in both directions, between messages, bytes and JSON. Each
 * table feeds its rows to one shared test body: the first expects exact round trips, and the later
 * ones give `decode` or `fromJSON` input that is unusual or invalid. Rows write bytes as spaced
 * hex. Expected messages go through `fromPartial`, so a row names only the fields that differ from
 * the defaults. The last tests cover enum lookup, rounding and the key "__proto__", which need
 * more than one comparison.
 */
import { expect, test } from 'vitest';
import { ToolError, ToolRequest, ToolResult } from './generated/vostrel/agent';
import {
  HostActionErrorCode,
  HostActionRequest,
  HostActionResponse,
  hostActionErrorCodeFromJSON,
  hostActionErrorCodeToJSON,
} from './generated/vostrel/host_action';
import {
  ConfigureRuntimeRequest,
  ModelSelection,
  PrepareCloudHandoffResponse,
  PromptRuntimeDiagnostic,
  RuntimeEvent,
  RuntimeStatusResponse,
  SubmitPromptRequest,
  SubmitPromptResponse,
  UpdateRuntimeCredentialsRequest,
} from './generated/vostrel/local_runtime';
import { BrowserSnapshotResult } from './generated/vostrel/tool_payloads/browser';
import { FileReadEntry } from './generated/vostrel/tool_payloads/coding_executor';
import { PreviewConfigureParams } from './generated/vostrel/tool_payloads/preview';
import { FileEntry, SearchCodeParams } from './generated/vostrel/tool_payloads/project_files';

/**
 * The part of a generated codec that the tables use. Rows are cast to `Codec<object>`, so that
 * codecs of different message types can share one test body.
 */
interface Codec<T> {
  /**
   * Returns a writer, not bytes. The bytes exist only after `finish()`.
   */
  encode(message: T): { finish(): Uint8Array };
  decode(bytes: Uint8Array): T;
  fromJSON(json: unknown): T;
  toJSON(message: T): unknown;
  fromPartial(partial: object): T;
}

/**
 * Whitespace has to go first, because Buffer stops at the first character that isn't hex and
 * silently drops the rest: '12 00' would become one byte instead of two.
 */
const bytes = (hex: string) => new Uint8Array(Buffer.from(hex.replace(/\s/g, ''), 'hex'));
/**
 * Goes through Buffer because `toString` of a plain Uint8Array gives decimal numbers separated by
 * commas.
 */
const hex = (data: Uint8Array) => Buffer.from(data).toString('hex');

// A row holds the name, the codec, the fields to set, the expected bytes and the expected JSON. A
// key is the field number times 8 plus the wire type, written as a varint: `8001` is 128, so field
// 16 with wire type 0. The "packed list" rows show that an empty list is still written, as a key
// and the length 0. A negative number takes ten bytes, since it is extended to 64 bits.
test.each([
  ['fresh', ToolError, {}, '', {}],
  ['fresh with a packed list', FileReadEntry, {}, '12 00', {}],
  ['fresh with a packed list in the middle', PreviewConfigureParams, {}, '5a 00', {}],
  [
    'packed numbers',
    FileReadEntry,
    { linesCited: [1, 300] },
    '12 03 01 ac02',
    {
      linesCited: [1, 300],
    },
  ],
  [
    'an optional false',
    PromptRuntimeDiagnostic,
    { code: 3, retryable: false },
    '08 03 10 00',
    { code: 'PROMPT_RUNTIME_DIAGNOSTIC_CODE_GIT_PROMPT_CONTEXT_INVALID', retryable: false },
  ],
  ['an optional empty text', ModelSelection, { effort: '' }, '1a 00', { effort: '' }],
  [
    'an optional 0 above field 15',
    SubmitPromptRequest,
    { preparationElapsedMs: 0 },
    '8001 00',
    { preparationElapsedMs: 0 },
  ],
  [
    'a negative number',
    PrepareCloudHandoffResponse,
    { providerCount: -1 },
    '08 ffffffffffffffffff01',
    { providerCount: -1 },
  ],
  [
    'the largest exact integer',
    FileEntry,
    { size: Number.MAX_SAFE_INTEGER },
    '18 ffffffffffffff0f',
    { size: Number.MAX_SAFE_INTEGER },
  ],
  [
    'a map entry without a value',
    UpdateRuntimeCredentialsRequest,
    { providerSecrets: { openai: '' } },
    '1a 08 0a 06 6f70656e6169',
    { providerSecrets: { openai: '' } },
  ],
  [
    'bytes',
    BrowserSnapshotResult,
    { imagePng: bytes('fbff') },
    '2a 02 fbff',
    {
      imagePng: '+/8=',
    },
  ],
  [
    'a field that is declared out of order',
    SearchCodeParams,
    { query: 'q', path: 'p', pathGlob: 'g' },
    '12 01 71 3a 01 70 1a 01 67',
    { query: 'q', path: 'p', pathGlob: 'g' },
  ],
  [
    'a oneof member with nothing in it',
    ToolRequest,
    { toolCallId: 'c', params: { $case: 'browserTabList', browserTabList: {} } },
    '0a 01 63 d203 00',
    { toolCallId: 'c', browserTabList: {} },
  ],
  [
    'a failure with nothing in it',
    ToolResult,
    { outcome: { $case: 'failure', failure: {} } },
    '9a06 00',
    { failure: {} },
  ],
  ['an empty Struct', HostActionRequest, { payload: {} }, '5a 00', { payload: {} }],
  [
    'a Struct with every kind of value',
    RuntimeEvent,
    { event: { snake_key: null, b: true, n: 1.5, t: 'x', l: [2, {}] } },
    `0a 4c
       0a 0f 0a 09 736e616b655f6b6579 12 02 08 00
       0a 07 0a 01 62 12 02 20 01
       0a 0e 0a 01 6e 12 09 11 000000000000f83f
       0a 08 0a 01 74 12 03 1a 01 78
       0a 16 0a 01 6c 12 11 32 0f 0a 09 11 0000000000000040 0a 02 2a 00`,
    { event: { snake_key: null, b: true, n: 1.5, t: 'x', l: [2, {}] } },
  ],
  [
    'a Timestamp',
    HostActionRequest,
    { deadline: new Date('2024-01-02T03:04:05.678Z') },
    '4a 0c 08 a5facdac06 10 80eba5c302',
    { deadline: '2024-01-02T03:04:05.678Z' },
  ],
] as [string, Codec<object>, object, string, object][])(
  'a message can be converted to bytes, to JSON and back: %s',
  (_, codec, partial, wire, json) => {
    const message = codec.fromPartial(partial);
    // Passing `wire` through `bytes` and `hex` removes its spaces and line breaks, so both sides
    // have the same notation. The exact comparison also fixes the order of the fields, as in the
    // row whose path comes before its glob although the glob has the lower number.
    expect(hex(codec.encode(message).finish())).toBe(hex(bytes(wire)));
    expect(codec.decode(bytes(wire))).toEqual(message);
    expect(codec.toJSON(message)).toEqual(json);
    // Starts from the expected JSON, not from the output of `toJSON`, so errors in the two
    // directions can't cancel each other out.
    expect(codec.fromJSON(json)).toEqual(message);
  },
);

// These bytes are only decoded, since encoding the result would not give them back. In the first
// row, field 24 arrives twice: `0801` sets field 1 and `1001` sets field 2. Only `opened` remains,
// so the two messages are not merged. In the packed row, `10 01` and `10 04` are single numbers
// around the packed pair 2 and 3, and the order of arrival is kept.
test.each([
  [
    'a second message replaces the first whole',
    ToolResult,
    'c201 02 0801 c201 02 1001',
    {
      outcome: { $case: 'browserOpen', browserOpen: { opened: true } },
    },
  ],
  [
    'the last member of a oneof wins',
    ToolResult,
    'c201 00 9a06 00',
    {
      outcome: { $case: 'failure', failure: {} },
    },
  ],
  [
    'a number that no member has is skipped',
    ToolRequest,
    'c201 00 f201 00',
    {
      params: { $case: 'browserOpen', browserOpen: {} },
    },
  ],
  [
    'a known number with another wire type is skipped',
    ToolError,
    '08 05 12 01 62',
    { message: 'b' },
  ],
  [
    'fields of every wire type are skipped',
    ToolError,
    '20 01 29 0000000000000000 32 01 61 3d 00000000 0a 01 61',
    {
      code: 'a',
    },
  ],
  ['a zero key ends the message', ToolError, '0a 01 61 00 12 01 62', { code: 'a' }],
  [
    'packed and single numbers mix',
    FileReadEntry,
    '10 01 12 02 02 03 10 04',
    { linesCited: [1, 2, 3, 4] },
  ],
  [
    'a later map entry replaces an earlier one',
    UpdateRuntimeCredentialsRequest,
    '1a 06 0a 01 61 12 01 78 1a 06 0a 01 61 12 01 79',
    { providerSecrets: { a: 'y' } },
  ],
  [
    'an enum number that is not declared stays',
    RuntimeStatusResponse,
    '30 63',
    { backendSessionPhase: 99 },
  ],
] as [string, Codec<object>, string, object][])(
  'decode reads protobuf messages with unknown, repeated or malformed fields: %s',
  (_, codec, wire, partial) => {
    expect(codec.decode(bytes(wire))).toEqual(codec.fromPartial(partial));
  },
);

// The first two rows lie one step outside the exact range: 2^53 and -2^53. In the row with the
// outlasting field, the message has 2 bytes, `0a 03`, but its text claims 3 more. Those bytes
// exist in the input, so only a check against the end of the message can notice the error. The
// pattern `/./` accepts an error with any text.
test.each([
  [
    'above the exact integers',
    FileEntry,
    '18 8080808080808010',
    /larger than Number.MAX_SAFE_INTEGER/,
  ],
  [
    'below the exact integers',
    FileEntry,
    '18 80808080808080f0ff01',
    /smaller than Number.MIN_SAFE_INTEGER/,
  ],
  [
    'the largest uint64',
    SubmitPromptResponse,
    '28 ffffffffffffffffff01',
    /larger than Number.MAX_SAFE_INTEGER/,
  ],
  ['an end inside a key', ToolRequest, 'c2', /./],
  ['an end inside a text', ToolError, '0a 05 61', /./],
  ['an end inside a message', ToolRequest, 'c201 05 0a 01 61', /./],
  [
    'a field that outlasts its message',
    ToolRequest,
    'c201 02 0a 03 616161',
    /extends beyond the end of its message/,
  ],
  ['a wire type that does not exist', ToolError, '0f 00', /./],
] as [string, Codec<object>, string, RegExp][])(
  'decode throws an error for invalid data: %s',
  (_, codec, wire, message) => {
    expect(() => codec.decode(bytes(wire))).toThrow(message);
  },
);

// Null counts as absent, but an empty text does not. That is why `toolCallId: ''` hides the other
// spelling and `toolCallId: null` doesn't. Flags follow JavaScript truthiness, so the text 'false'
// becomes true. The Timestamp row adds 1 second and 5,000,000 nanoseconds, which gives 1005
// milliseconds.
test.each([
  [
    'snake_case keys',
    ToolRequest,
    { tool_call_id: 'c', browser_open: { tab_id: 't', focus: true } },
    {
      toolCallId: 'c',
      params: { $case: 'browserOpen', browserOpen: { tabId: 't', focus: true } },
    },
  ],
  ['camelCase first, also when empty', ToolRequest, { toolCallId: '', tool_call_id: 'c' }, {}],
  [
    'the other spelling for null',
    ToolRequest,
    { toolCallId: null, tool_call_id: 'c' },
    { toolCallId: 'c' },
  ],
  [
    'the spelling that holds a list',
    SubmitPromptRequest,
    { attachmentFilenames: 'a', attachment_filenames: ['b', 3000] },
    { attachmentFilenames: ['b', '3000'] },
  ],
  [
    'the first member of a oneof',
    ToolRequest,
    { repository: {}, browser_open: {}, read_file: null },
    {
      params: { $case: 'browserOpen', browserOpen: {} },
    },
  ],
  [
    'a member that is no object',
    ToolRequest,
    { read_file: false },
    { params: { $case: 'readFile', readFile: {} } },
  ],
  [
    'texts as numbers and flags',
    RuntimeStatusResponse,
    { pid: ' 25 ', attempt: '', retryable: 'false' },
    {
      pid: 25,
      retryable: true,
    },
  ],
  [
    'an enum by name and by number',
    RuntimeStatusResponse,
    { status: 'RUNTIME_LIFECYCLE_STATUS_READY', backend_session_phase: 5 },
    { status: 2, backendSessionPhase: 5 },
  ],
  [
    'map values as text',
    UpdateRuntimeCredentialsRequest,
    { provider_secrets: { a: 3000, b: true, c: null } },
    {
      providerSecrets: { a: '3000', b: 'true', c: 'null' },
    },
  ],
  ['no Struct from a text', HostActionRequest, { payload: 'x' }, {}],
  [
    'a Timestamp from its parts',
    HostActionRequest,
    { created_at: { seconds: 1, nanos: 5_000_000 } },
    {
      createdAt: new Date(1005),
    },
  ],
  [
    'a result before an error',
    HostActionResponse,
    { error: {}, result: { a: 1 } },
    {
      outcome: { $case: 'result', result: { a: 1 } },
    },
  ],
] as [string, Codec<object>, object, object][])('fromJSON reads %s', (_, codec, json, partial) => {
  expect(codec.fromJSON(json)).toEqual(codec.fromPartial(partial));
});

test('hostActionErrorCodeFromJSON returns -1 for an unknown name or number', () => {
  // Names must match exactly, including case, and numbers must not be texts. 'toString' would be
  // found by a lookup that also sees inherited properties.
  const read = ['DEADLINE_EXCEEDED', 15, '15', 'deadline_exceeded', 19, 'toString', null];
  expect(read.map(hostActionErrorCodeFromJSON)).toEqual([15, 15, -1, -1, -1, -1, -1]);
  expect(hostActionErrorCodeToJSON(19 as HostActionErrorCode)).toBe('UNRECOGNIZED');
  expect(hostActionErrorCodeToJSON(HostActionErrorCode.INTERNAL)).toBe('INTERNAL');
});

test('toJSON rounds the values of integer fields to the nearest integer, and rounds up if two integers are equally near', () => {
  const write = (attempt: number) =>
    RuntimeStatusResponse.toJSON(RuntimeStatusResponse.create({ attempt }));
  // The negative half tells rounding up from rounding away from zero, which would give -3.
  expect([write(2.5), write(-2.5)]).toEqual([{ attempt: 3 }, { attempt: -2 }]);
});

test('a configuration with the key "__proto__" is transmitted without changing the prototype of the received object', () => {
  // `JSON.parse` creates an own property with this name. In an object literal, the same key would
  // set the prototype instead.
  const object = JSON.parse('{"__proto__": {"permission_mode": "full_access"}}');
  const secrets = JSON.parse('{"__proto__": "key"}');
  const sent = ConfigureRuntimeRequest.fromJSON({ providerSecrets: secrets, machineState: object });
  const read = ConfigureRuntimeRequest.decode(ConfigureRuntimeRequest.encode(sent).finish());
  // `JSON.stringify` writes own properties only, so a key that had turned into the prototype would
  // be missing here.
  expect(JSON.stringify(read.machineState)).toBe(JSON.stringify(object));
  // Would be 'full_access' if the received object had inherited from the transmitted value.
  expect(read.machineState?.permission_mode).toBeUndefined();
  // Here the value is a text. A plain assignment to "__proto__" ignores a text, so the entry would
  // be lost without an error.
  expect(JSON.stringify(read.providerSecrets)).toBe(JSON.stringify(secrets));
});
