/*
 * Lists the files that the assistant has produced, with filter buttons above. The chosen category
 * is shared by the buttons, the request address and `loadArtifacts`, so it must be set before a
 * read begins. A tap on a row opens the document, and saving a draft there reads the list again.
 */
import { html, type TemplateResult } from 'lit-html';
import { define, fmtWhen, icon, iconInText, type IconName } from '../../core';
import { API, listOf } from '../../net';
import { rowBlocks } from '../row-blocks';
import { openDocument } from './document-sheet';
import { listed, listScreen, readAnew } from './list-screen';

export interface DocumentEntry {
  path: string;
  filename?: string;
  kind?: string;
  size?: number;
  mtime?: string | number;
}

/**
 * Labels and icons for the known kinds. The "draft" prefix matters beyond them: it makes a row
 * offer editing.
 */
const KINDS: { [kind: string]: { label: string; icon: IconName } } = {
  notes: { label: '笔记', icon: 'edit' },
  draft_im: { label: 'IM 草稿', icon: 'chat' },
  draft_email: { label: '邮件草稿', icon: 'mail' },
  sent_im: { label: 'IM 已发', icon: 'chat' },
  sent_email: { label: '邮件已发', icon: 'mail' },
};

/**
 * The keys go to the service as the filter; the values are the names on the buttons.
 */
const CATEGORIES = { all: '全部', notes: '笔记', draft: '草稿', sent: '已发' };

/** Kept until the page is reloaded. */
let category = 'all';

/**
 * Entries without a path are dropped, since a row needs it to open its document.
 */
export const documentsOf = (documents?: DocumentEntry[]) => listOf(documents).filter(({ path }) => path);

export const enter = listScreen<{ artifacts?: DocumentEntry[] }>({
  id: 'kx-artifacts-list',
  loading: '正在加载 AI 生成的内容',
  // A function, so that each read takes the category chosen by then.
  address: () => API.wsArtifacts(category),
  empty: { icon: 'document', title: '本类没有文件', lines: ['agent 工具的产出全在 var/kestrix/* 下，跑过 agent 就会有。'] },
  // `choose` sets the category first, because `load` redraws these buttons at once and then asks
  // for the list.
  above: (load) => html`<div class="filters">
    ${Object.entries(CATEGORIES).map(([value, name]) => {
      const choose = () => {
        category = value;
        load();
      };
      return html`<button type="button" class="chip kx-ws-fbtn ${value === category ? 'accent active' : ''}" data-ws-cat=${value}
        aria-pressed=${value === category} @click=${choose}>${name}</button>`;
    })}
  </div>`,
  // `renew` reaches each row as its `saved` callback. Unlike `load`, it keeps the old list in view
  // until the reply.
  content: ({ artifacts }, renew) => {
    const rows = (block: DocumentEntry[]) => block.map((entry) => documentRow(entry, renew));
    return listed(documentsOf(artifacts), (all) => html`<div class="desk-rows">${rowBlocks(all, rows)}</div>`);
  },
});

define({
  // Without an argument the last chosen category stays.
  loadArtifacts(chosen = category) {
    category = chosen;
    return readAnew('artifacts', enter);
  },
});

export function documentRow({ path, filename = path, kind = '', size = 0, mtime }: DocumentEntry, saved?: () => void): TemplateResult {
  // An unknown kind shows its raw name with the general document icon. Sizes are divided by 1024:
  // 1536 bytes read as 1.5KB.
  const { label, icon: name } = KINDS[kind] ?? { label: kind, icon: 'document' };
  return html`<li>
    <button type="button" class="desk-row" @click=${() => void openDocument(path, kind, saved)}>
      <span class="od-ric">${icon(name)}</span>
      <span class="body"><span class="t">${filename}</span>
        <span class="d">${label} · ${(size / 1024).toFixed(1)}KB · ${fmtWhen(mtime)}</span></span>
      <span class="go">${kind.startsWith('draft') ? '编辑' : '查看'}${iconInText('forward')}</span>
    </button>
  </li>`;
}
