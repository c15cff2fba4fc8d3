// Services write null or a nested object where a text or a figure belongs, and numbers for texts. The fields are known by
// their names, which mean the same in all replies.

const TEXTS = /^(id|role|kind|task|owner|emoji|label|src|dst|trans|time|phone|body|content|delta|goal|message|note|path|risk|severity|snippet|source|speaker|statement|rationale|subject|target_ref|when|filename|transcript(_preview)?|final_message|artifact_path|draft_body|suggested_channel|next_milestone|risk_level)$|(^|_)(id|name|text|title|summary)$/;
const FIGURES = /^(size|duration_min|count|total|overdue|undated|mentions|meetings|week_records|recent_7d_records)$|^total_|_(sec|count)$/;
/** Texts or figures: both are read. */
const EITHER = /^(date|day|due|mtime|status)$|_at$/;

type Kind = 'text' | 'figure' | 'either' | 'other';

/** A long transcript has the same few names ten thousand times. */
const kinds = new Map<string, Kind>();

function kindOf(name: string): Kind {
  let kind = kinds.get(name);
  if (!kind) kinds.set(name, (kind = TEXTS.test(name) ? 'text' : FIGURES.test(name) ? 'figure' : EITHER.test(name) ? 'either' : 'other'));
  return kind;
}

function figureOf(text: string): number | undefined {
  const figure = Number.parseFloat(text);
  return Number.isNaN(figure) ? undefined : figure;
}

/** Puts such fields of a reply right, in place, and gives it back. One that says nothing is absent. */
export function tidy<Value>(value: Value): Value {
  if (!value || typeof value !== 'object') return value;
  if (Array.isArray(value)) {
    value.forEach(tidy);
    return value;
  }
  const fields = value as { [name: string]: unknown };
  for (const name in fields) {
    const field = fields[name];
    const kind = kindOf(name);
    // What a recording carries along goes back to the service as it came.
    if (name === 'metadata') continue;
    if (kind === 'other') tidy(field);
    else if (typeof field === 'object' || (kind === 'text' && typeof field === 'boolean')) delete fields[name];
    else if (kind === 'text' && typeof field === 'number') fields[name] = String(field);
    else if (kind === 'figure' && typeof field === 'string') fields[name] = figureOf(field);
  }
  return value;
}
