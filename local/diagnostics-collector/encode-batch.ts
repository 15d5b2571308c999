/*
 * Turns the parsed log records of one batch into the bytes of an OpenTelemetry export request in
 * Protobuf form. Each record is mapped by itself, but all share one resource and one scope, which
 * are built once when the module loads.
 */
import { arch, platform, release } from 'node:os';
import { ProtobufLogsSerializer } from '@opentelemetry/otlp-transformer';
import type { LogRecord } from './log-records';

type ReadableLogRecord = Parameters<typeof ProtobufLogsSerializer.serializeRequest>[0][number];

/**
 * OpenTelemetry's severity numbers. A level that isn't listed gets `undefined` here, so only its
 * text then tells the severity.
 */
const SEVERITY: Record<string, number> = { debug: 5, info: 9, warn: 13, error: 17 };

const resource = {
  attributes: {
    'service.name': 'vostrel',
    'os.type': platform(),
    'os.version': release(),
    'host.arch': arch(),
  },
} as unknown as ReadableLogRecord['resource'];
const instrumentationScope = { name: 'vostrel-diagnostics' };

/** Converts a log record to the form that OpenTelemetry's encoder expects. */
function toOpenTelemetryRecord(record: LogRecord): ReadableLogRecord {
  const milliseconds = record.time.getTime();
  // Whole seconds and the rest in nanoseconds: 1,700,000,000,123 ms becomes [1700000000,
  // 123000000].
  const hrTime: [number, number] = [
    Math.floor(milliseconds / 1000),
    (milliseconds % 1000) * 1_000_000,
  ];
  return {
    hrTime,
    hrTimeObserved: hrTime,
    severityText: record.level,
    severityNumber: SEVERITY[record.level],
    body: record.message,
    attributes: {
      launch: record.launchId,
      record: record.number,
      source: record.source,
      stream: record.stream,
    },
    droppedAttributesCount: 0,
    resource,
    instrumentationScope,
  };
}

export function encodeLogBatch(records: readonly LogRecord[]): Uint8Array {
  const batch = ProtobufLogsSerializer.serializeRequest(records.map(toOpenTelemetryRecord));
  // Throwing here ends the collector's turn before it saves new positions, so the same records are
  // read again.
  if (!batch)
    throw new Error(
      'Could not upload logs, because converting them to the OpenTelemetry format failed.',
    );
  return batch;
}
