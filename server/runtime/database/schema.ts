// The current tables of the database. Times are milliseconds since 1970. Columns marked as JSON contain JSON text.

const belongsTo = (table: string) => `REFERENCES ${table} (id) ON DELETE CASCADE`
const times = { time_created: "integer NOT NULL", time_updated: "integer NOT NULL" }

export interface Table {
  readonly columns: Readonly<Record<string, string>>
  readonly key?: string
}
export type TableName = keyof typeof tables

/** A new column needs a default or has to allow null, because it is also added to existing databases. */
export const tables = {
  project: {
    columns: {
      id: "text PRIMARY KEY",
      worktree: "text NOT NULL",
      vcs: "text",
      name: "text",
      icon_url: "text",
      icon_url_override: "text",
      icon_color: "text",
      ...times,
      time_initialized: "integer",
      sandboxes: "text NOT NULL", // JSON: absolute paths
      commands: "text" // JSON
    }
  },
  project_directory: {
    columns: {
      project_id: `text NOT NULL ${belongsTo("project")}`,
      directory: "text NOT NULL",
      type: "text",
      strategy: "text",
      time_created: "integer NOT NULL"
    },
    key: "CONSTRAINT project_directory_pk PRIMARY KEY (project_id, directory)"
  },
  workspace: {
    columns: {
      id: "text PRIMARY KEY",
      type: "text NOT NULL",
      name: "text NOT NULL DEFAULT ''",
      branch: "text",
      directory: "text",
      extra: "text", // JSON
      project_id: `text NOT NULL ${belongsTo("project")}`,
      time_used: "integer NOT NULL DEFAULT 0"
    }
  },
  session: {
    columns: {
      id: "text PRIMARY KEY",
      project_id: `text NOT NULL ${belongsTo("project")}`,
      workspace_id: "text",
      parent_id: "text",
      slug: "text NOT NULL",
      directory: "text NOT NULL",
      path: "text",
      title: "text NOT NULL",
      version: "text NOT NULL",
      share_url: "text",
      summary_additions: "integer",
      summary_deletions: "integer",
      summary_files: "integer",
      summary_diffs: "text", // JSON
      metadata: "text", // JSON
      cost: "real NOT NULL DEFAULT 0",
      tokens_input: "integer NOT NULL DEFAULT 0",
      tokens_output: "integer NOT NULL DEFAULT 0",
      tokens_reasoning: "integer NOT NULL DEFAULT 0",
      tokens_cache_read: "integer NOT NULL DEFAULT 0",
      tokens_cache_write: "integer NOT NULL DEFAULT 0",
      revert: "text", // JSON
      permission: "text", // JSON
      agent: "text",
      model: "text", // JSON
      ...times,
      time_compacting: "integer",
      time_archived: "integer",
      copied_by: "text" // the server that is still copying messages into the session
    }
  },
  message: {
    columns: {
      id: "text PRIMARY KEY",
      session_id: `text NOT NULL ${belongsTo("session")}`,
      ...times,
      data: "text NOT NULL", // JSON
      server: "text" // the server that created the message
    }
  },
  part: {
    columns: {
      id: "text PRIMARY KEY",
      message_id: `text NOT NULL ${belongsTo("message")}`,
      session_id: "text NOT NULL",
      ...times,
      data: "text NOT NULL" // JSON
    }
  },
  todo: {
    columns: {
      session_id: `text NOT NULL ${belongsTo("session")}`,
      content: "text NOT NULL",
      status: "text NOT NULL",
      priority: "text NOT NULL",
      position: "integer NOT NULL",
      ...times
    },
    key: "CONSTRAINT todo_pk PRIMARY KEY (session_id, position)"
  },
  set_back: {
    columns: {
      session_id: `text NOT NULL ${belongsTo("session")}`,
      directory: "text NOT NULL",
      reverted_id: "text NOT NULL", // the first message or part that was reverted
      reverted_time: "integer NOT NULL", // when that message was created
      folder: "text NOT NULL",
      file: "text", // null if the revert has set no file back
      version: "text",
      is_exchanged: "integer NOT NULL DEFAULT 0",
      redo_exchanges: "integer NOT NULL DEFAULT 0", // undoing the revert doesn't write the later version, but exchanges it
      is_new: "integer NOT NULL DEFAULT 0",
      known_contents: "text", // JSON: git's ids of what another revert would bring back anyway
      time_created: "integer NOT NULL"
    }
  },
  known_file: {
    columns: {
      session_id: `text NOT NULL ${belongsTo("session")}`,
      path: "text NOT NULL",
      message_id: "text NOT NULL",
      version: "text NOT NULL",
      is_written: "integer NOT NULL",
      time_created: "integer NOT NULL",
      line_hashes: "text" // JSON: a number for each line
    },
    key: "CONSTRAINT known_file_pk PRIMARY KEY (session_id, path, message_id)"
  },
  known_lines: {
    columns: {
      session_id: `text NOT NULL ${belongsTo("session")}`,
      path: "text NOT NULL",
      message_id: "text NOT NULL",
      version: "text NOT NULL",
      is_written: "integer NOT NULL",
      lines: "text NOT NULL" // JSON: ranges of lines
    }
  },
  session_share: {
    columns: {
      session_id: `text PRIMARY KEY ${belongsTo("session")}`,
      id: "text NOT NULL",
      secret: "text NOT NULL",
      url: "text NOT NULL",
      ...times
    }
  },
  session_message: {
    columns: {
      id: "text PRIMARY KEY",
      session_id: `text NOT NULL ${belongsTo("session")}`,
      type: "text NOT NULL",
      seq: "integer NOT NULL",
      ...times,
      data: "text NOT NULL", // JSON
      server: "text" // the server that created the message
    }
  },
  session_input: {
    columns: {
      id: "text PRIMARY KEY",
      session_id: `text NOT NULL ${belongsTo("session")}`,
      prompt: "text NOT NULL", // JSON
      delivery: "text NOT NULL",
      admitted_seq: "integer NOT NULL",
      promoted_seq: "integer",
      time_created: "integer NOT NULL"
    }
  },
  session_context_epoch: {
    columns: {
      session_id: `text PRIMARY KEY ${belongsTo("session")}`,
      baseline: "text NOT NULL",
      snapshot: "text NOT NULL", // JSON
      baseline_seq: "integer NOT NULL"
    }
  },
  permission: {
    columns: {
      id: "text PRIMARY KEY",
      project_id: "text NOT NULL",
      action: "text NOT NULL",
      resource: "text NOT NULL"
    },
    key: "UNIQUE (project_id, action, resource)"
  },
  event: {
    columns: {
      id: "text PRIMARY KEY",
      aggregate_id: "text NOT NULL",
      seq: "integer NOT NULL",
      type: "text NOT NULL",
      data: "text NOT NULL" // JSON
    }
  },
  attachment: {
    columns: {
      id: "text PRIMARY KEY", // SHA-256 of the bytes
      bytes: "blob NOT NULL"
    }
  },
  attachment_use: {
    columns: { aggregate_id: "text NOT NULL", attachment_id: `text NOT NULL ${belongsTo("attachment")}` },
    key: "CONSTRAINT attachment_use_pk PRIMARY KEY (aggregate_id, attachment_id)"
  },
  event_sequence: {
    columns: { aggregate_id: "text PRIMARY KEY", seq: "integer NOT NULL", owner_id: "text" }
  },
  trusted_folder: {
    columns: {
      directory: "text PRIMARY KEY",
      reach: "text NOT NULL", // what the user's trust includes besides these settings
      settings: "text", // JSON; null until the folder is opened
      inherited: "text", // JSON; for a checkout, the trusted settings of its source folder
      time_created: "integer NOT NULL"
    }
  },
  account: {
    columns: {
      id: "text PRIMARY KEY",
      email: "text NOT NULL",
      url: "text NOT NULL",
      access_token: "text NOT NULL",
      refresh_token: "text NOT NULL",
      token_expiry: "integer"
    }
  },
  account_state: {
    columns: { id: "integer PRIMARY KEY", active_account_id: "text", active_org_id: "text" }
  },
  credential: {
    columns: {
      id: "text PRIMARY KEY",
      integration_id: "text",
      label: "text NOT NULL",
      value: "text NOT NULL", // JSON
      time_created: "integer NOT NULL"
    }
  },
  migration: {
    columns: { id: "text PRIMARY KEY", time_completed: "integer NOT NULL" }
  }
} satisfies Record<string, Table>

export const indexes: readonly { readonly name: string; readonly on: string; readonly unique?: true }[] = [
  { name: "session_project_idx", on: "session (project_id)" },
  { name: "session_workspace_idx", on: "session (workspace_id)" },
  { name: "session_parent_idx", on: "session (parent_id)" },
  { name: "session_time_updated_id_idx", on: "session (time_updated, id)" },
  { name: "message_session_time_created_id_idx", on: "message (session_id, time_created, id)" },
  { name: "part_message_id_id_idx", on: "part (message_id, id)" },
  { name: "part_session_idx", on: "part (session_id)" },
  { name: "todo_session_idx", on: "todo (session_id)" },
  { name: "known_lines_session_path_idx", on: "known_lines (session_id, path)" },
  { name: "session_message_session_seq_idx", on: "session_message (session_id, seq)", unique: true },
  { name: "session_message_session_type_seq_idx", on: "session_message (session_id, type, seq)" },
  { name: "session_message_session_time_created_id_idx", on: "session_message (session_id, time_created, id)" },
  { name: "session_message_time_created_idx", on: "session_message (time_created)" },
  {
    name: "session_input_session_pending_delivery_seq_idx",
    on: "session_input (session_id, promoted_seq, delivery, admitted_seq)"
  },
  { name: "session_input_session_admitted_seq_idx", on: "session_input (session_id, admitted_seq)", unique: true },
  { name: "session_input_session_promoted_seq_idx", on: "session_input (session_id, promoted_seq)", unique: true },
  { name: "attachment_use_attachment_idx", on: "attachment_use (attachment_id)" },
  { name: "event_aggregate_seq_idx", on: "event (aggregate_id, seq)", unique: true }
]

/**
 * Notes which attachments an event refers to. Earlier versions copy the references in a conversation without knowing of
 * the attachments, which must then outlast the original.
 */
export const attachmentTrigger = `
  CREATE TRIGGER IF NOT EXISTS event_uses_attachments AFTER INSERT ON event WHEN instr(new.data, ';base64,#') BEGIN
    INSERT OR IGNORE INTO attachment_use (aggregate_id, attachment_id)
      SELECT new.aggregate_id, attachment.id FROM json_tree(new.data)
      JOIN attachment ON attachment.id = substr(atom, -64) WHERE atom LIKE 'data:%;base64,#%';
  END`
