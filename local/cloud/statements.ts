import type Database from 'libsql';

/** Prepared statements as functions of their values, by what they answer. */
export function createStatements(database: Database.Database) {
  return {
    /** The first row, or null without one. */
    one<Row>(sql: string) {
      const statement = database.prepare(sql);
      return (...values: unknown[]) => (statement.get(...values) as Row | undefined) ?? null;
    },
    all<Row>(sql: string) {
      const statement = database.prepare(sql);
      return (...values: unknown[]) => statement.all(...values) as Row[];
    },
    /** The number of rows that changed. */
    run(sql: string) {
      const statement = database.prepare(sql);
      return (...values: unknown[]) => statement.run(...values).changes;
    },
  };
}
