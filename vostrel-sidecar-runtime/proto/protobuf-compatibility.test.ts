/*
 * Checks that the generated codecs and protobufjs read each other's bytes. protobufjs loads the
 * .proto files, and a sample message is built from its description of each type, in two forms: the
 * object that protobufjs uses and the JSON that the generated code should give. Each sample is
 * then encoded by protobufjs and decoded by the generated codec, and sent back the other way. New
 * fields are covered without a change here, as long as sampleValue can handle their type.
 */
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import protobuf from 'protobufjs';
import { expect, test } from 'vitest';
import * as agent from './generated/vostrel/agent';
import * as hostAction from './generated/vostrel/host_action';
import * as localRuntime from './generated/vostrel/local_runtime';

// These tests compare the generated code with protobufjs, because other programs use common protobuf libraries for the
// same .proto files.

interface Codec {
  encode(message: object): { finish(): Uint8Array };
  decode(bytes: Uint8Array): object;
  toJSON(message: object): unknown;
}

const here = dirname(fileURLToPath(import.meta.url));
const root = new protobuf.Root();
// Imports are resolved from this folder, not from the importing file. Names under google/ stay as
// they are, because protobufjs bundles the well-known types under those names.
root.resolvePath = (_, target) => (target.startsWith('google/') ? target : join(here, target));
root.loadSync(['vostrel/local_runtime.proto', 'vostrel/host_action.proto']);

interface Sample {
  theirs: unknown;
  json: unknown;
}

const same = (value: unknown): Sample => ({ theirs: value, json: value });

/**
 * These types need two different forms, because their JSON isn't a plain copy of their fields:
 * 678,000,000 nanoseconds become ".678" in the timestamp's text.
 */
const wellKnown: Record<string, Sample> = {
  '.google.protobuf.Struct': {
    theirs: {
      fields: {
        none: { nullValue: 'NULL_VALUE' },
        snake_key: { listValue: { values: [{ numberValue: 1.5 }, { boolValue: true }] } },
        nested: { structValue: { fields: { text: { stringValue: 'ü' } } } },
      },
    },
    json: { none: null, snake_key: [1.5, true], nested: { text: 'ü' } },
  },
  '.google.protobuf.Timestamp': {
    theirs: { seconds: 1_704_164_645, nanos: 678_000_000 },
    json: '2024-01-02T03:04:05.678Z',
  },
};

function sampleValue(field: protobuf.Field): Sample {
  const type = field.resolvedType;
  // Takes the last name, because the first one is normally the zero value, and proto3 leaves
  // default values out of the bytes.
  if (type instanceof protobuf.Enum) return same(Object.keys(type.values).at(-1));
  if (type) return wellKnown[type.fullName] ?? sampleMessage(type);
  switch (field.type) {
    case 'string':
      return same(`${field.name} ü`);
    case 'bool':
      return same(true);
    case 'bytes':
      return same('+/8=');
    case 'float':
    case 'double':
      // A quarter is exact in binary, so the value survives a 32-bit float unchanged.
      return same(field.id + 0.25);
    case 'int32':
      return same(-field.id);
    case 'int64':
      return same(-Number.MAX_SAFE_INTEGER);
    case 'uint64':
      return same(Number.MAX_SAFE_INTEGER);
    // The value is above 2,147,483,647 but fits in 32 unsigned bits, so reading it as signed would
    // show. A signed 32-bit type would need its own case.
    default:
      return same(4_000_000_000 + field.id);
  }
}

/** Creates a message with every field set. A oneof allows only one field, so only `member` is set there. */
function sampleMessage(type: protobuf.Type, member?: string): Sample {
  const theirs: Record<string, unknown> = {};
  const json: Record<string, unknown> = {};
  for (const field of type.fieldsArray) {
    field.resolve();
    // An optional proto3 field is described as a oneof of its own, but must still be set. Nested
    // messages are built without `member`, so their real oneofs stay empty.
    if (field.partOf && !field.partOf.isProto3Optional && field.name !== member) continue;
    const value = sampleValue(field);
    const wrap = (one: unknown) => (field.map ? { key: one } : field.repeated ? [one, one] : one);
    theirs[field.name] = wrap(value.theirs);
    json[field.name] = wrap(value.json);
  }
  return { theirs, json };
}

/**
 * Keeps the message codecs and drops enums and functions. Names with an underscore belong to
 * nested messages, which lookupType wouldn't find under that name.
 */
const codecs = Object.entries({ ...agent, ...hostAction, ...localRuntime }).filter(
  (entry): entry is [string, Codec & (typeof entry)[1]] =>
    typeof entry[1] === 'object' && 'decode' in entry[1] && !entry[0].includes('_'),
);

test.each(codecs)(
  'messages of the type %s can be exchanged with another protobuf library',
  (name, codec) => {
    const type = root.lookupType(`vostrel.${name}`);
    const choices = type.oneofsArray.filter((oneof) => !oneof.isProto3Optional);
    const members = choices.flatMap((oneof) => oneof.fieldsArray.map((field) => field.name));
    // Runs once for each oneof member, or a single time with undefined if the message has no
    // oneof.
    for (const member of members.length > 0 ? members : [undefined]) {
      const sample = sampleMessage(type, member);
      const sent = type.encode(type.fromObject(sample.theirs as object)).finish();
      const message = codec.decode(sent);
      expect(codec.toJSON(message)).toEqual(sample.json);
      const read = type.decode(codec.encode(message).finish());
      expect(type.toObject(read, { longs: Number, enums: String, bytes: String })).toEqual(
        sample.theirs,
      );
    }
  },
);
