// The index consists of sequences of three characters. A search for one or two characters looks for sequences that
// begin with them. Two line breaks are added to each text, so that its last characters also begin such a sequence.
const text = (row: string) =>
  `${row}prompt || char(10, 10) || coalesce(${row}answer, '') || char(10, 10)`;

/**
 * The index for the search. It stores the trigrams of each message. A turn is added when it ends, because its text
 * changes several times a second while it is running.
 */
export const MESSAGE_INDEX = `
  CREATE VIRTUAL TABLE message_index
    USING fts5(message, content = '', contentless_delete = 1, detail = none, tokenize = 'trigram');
  CREATE VIRTUAL TABLE message_index_runs USING fts5vocab(message_index, row);

  INSERT INTO message_index (rowid, message)
    SELECT rowid, ${text('')} FROM conversation_commands
    WHERE execution_sequence IS NOT NULL AND state NOT IN ('pending', 'processing');

  CREATE TRIGGER message_ended AFTER UPDATE ON conversation_commands
    WHEN new.execution_sequence IS NOT NULL AND new.state NOT IN ('pending', 'processing')
      AND (old.state IN ('pending', 'processing') OR old.answer IS NOT new.answer)
  BEGIN
    DELETE FROM message_index WHERE rowid = new.rowid;
    INSERT INTO message_index (rowid, message) VALUES (new.rowid, ${text('new.')});
  END;
  CREATE TRIGGER message_deleted AFTER DELETE ON conversation_commands
  BEGIN
    DELETE FROM message_index WHERE rowid = old.rowid;
  END;
`;
