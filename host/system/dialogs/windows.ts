import type { MessageOptions } from '../../index';
import type { Command } from '../command';
import { powerShell, WINDOWS_OWNER } from '../powershell';
import { type PathQuestion, readDialog, type Way, wholeText } from './way';

export const windowsDialogs: Way = {
  async askPaths(question, parent) {
    const paths = await readDialog(windowsPaths(question), parent);
    return paths ? paths.split('\n') : [];
  },

  /**
   * The buttons of this dialog cannot be labelled, so it serves only for messages with a single button. They belong to no
   * window, because one that has a dialog open would not show them.
   */
  async askButton(question) {
    if (question.buttons.length > 1) throw new Error('the system labels buttons by itself');
    await readDialog(windowsMessage(question), null);
    return 0;
  },
};

export const windowsPaths = ({ kind, title, filters, multiple, folder, name }: PathQuestion): Command =>
  powerShell(
    `${WINDOWS_OWNER}
    if ($sent.kind -eq 'folder') {
      $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $sent.title; SelectedPath = $sent.folder }
    } else {
      $dialog = if ($sent.kind -eq 'save') { New-Object Windows.Forms.SaveFileDialog } else { New-Object Windows.Forms.OpenFileDialog }
      $dialog.Title = $sent.title
      $dialog.Filter = $sent.filter
      $dialog.InitialDirectory = $sent.folder
      $dialog.FileName = $sent.name
      if ($sent.multiple) { $dialog.Multiselect = $true }
    }
    if ($dialog.ShowDialog($owner) -eq 'OK') {
      $paths = if ($sent.kind -eq 'folder') { $dialog.SelectedPath } else { $dialog.FileNames }
      [Console]::Write($paths -join [char]10)
    }`,
    {
      kind,
      title,
      folder,
      name,
      multiple,
      filter: filters.map((one) => `${one.name}|${one.extensions.map((e) => `*.${e}`).join(';')}`).join('|'),
    },
  );

const windowsMessage = (question: MessageOptions): Command =>
  powerShell(
    `${WINDOWS_OWNER}
    [Windows.Forms.MessageBox]::Show($owner, $sent.text, $sent.title, 'OK', $sent.icon)`,
    {
      text: wholeText(question),
      title: question.title,
      icon: { info: 'Information', warning: 'Warning', error: 'Error', question: 'Question' }[question.type],
    },
  );
