import { html } from 'lit-html';
import { toast } from '../core';
import { openSheet } from '../core/ui/sheet';
import { injected } from '../shell';
import { MAX_NAME_LENGTH, rename } from './actions';
import { card } from './state';

export function openRename(): void {
  const { paired } = card();
  if (!paired || !injected.has('penRename')) return;
  const save = async (event: SubmitEvent) => {
    event.preventDefault();
    const { value } = (event.target as HTMLFormElement).elements.namedItem('name') as HTMLInputElement;
    close();
    await rename(value).catch(() => toast('名称没有保存，请稍后再试'));
  };
  const { close, element } = openSheet({ title: '设备名称' }, html`<form class="kx-pen-rename" @submit=${save}>
    <input class="field" name="name" aria-label="设备名称" autocomplete="off" enterkeyhint="done"
      maxlength=${MAX_NAME_LENGTH} .value=${paired.name ?? ''} />
    <button class="button primary wide">保存</button>
  </form>`);
  element.querySelector('input')!.select();
}
