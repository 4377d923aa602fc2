/*
 * Shows the creation modes and, below them, the skill packs with their imports, resets and
 * switches. The list lives in the settings store and is loaded for the book that the assistant
 * works for, again whenever that book changes. Buttons call store actions, while dropped paths go
 * to the bridge one by one and are followed by a single reload. Success is kept in local state,
 * but errors go into the store's `errorMessage`, which the dialog shows in its banner. The book's
 * key goes along with the requests that list or change skills.
 */
import { useEffect, useState } from 'react';
import { ArrowCounterClockwise } from '#icon/ArrowCounterClockwise';
import { FileZip } from '#icon/FileZip';
import { FolderOpen } from '#icon/FolderOpen';
import { FolderPlus } from '#icon/FolderPlus';
import { PuzzlePiece } from '#icon/PuzzlePiece';
import { Trash } from '#icon/Trash';
import { TrayArrowDown } from '#icon/TrayArrowDown';
import { GLOBAL_BOOK_KEY } from '#shared/records/assistant';
import type { SkillSummary } from '#shared/records/skills';
import { DropZoneBox } from '../../controls/drop-zone';
import { SwitchToggle } from '../../controls/fields/switches';
import { GroupHead } from '../../controls/group-head';
import { IconButton } from '../../controls/icon-button';
import { SuccessNote } from '../../controls/notes';
import { PathToken } from '../../controls/path-token';
import { useAssistantStore } from '../../state/assistant-store';
import { api } from '../../state/bridge';
import { useSettingsStore } from '../../state/settings-store';
import { BookChoice } from '../book-choice';
import { Unread } from '../unread';
import { ModesConfigSection } from './modes-section';

/** The creation modes, and the skills that the assistant may read. */
export function SkillsManagerTab() {
  return (
    <div className="settings-page">
      <ModesConfigSection />
      <Skills />
    </div>
  );
}

interface Book {
  key: string;
  title: string;
}

/** The book that the assistant works for; null while it works for none. */
function useAssistantBook(): Book | null {
  // Key and title are selected separately as plain strings. A selector that built the object would
  // return a new one each time and look like a change.
  const key = useAssistantStore(({ runtime }) => runtime?.bookKey);
  const title = useAssistantStore(({ runtime }) => runtime?.bookTitle ?? '');
  // The global key means that no real book is open, so it counts as none. The object is new on
  // every render, which is why effects should depend on `key` and not on the book.
  return key && key !== GLOBAL_BOOK_KEY ? { key, title } : null;
}

function Skills() {
  // Empty until the first list has been read, which differs from a list without skills. The large
  // drop zone is shown only in the second case.
  const overview = useSettingsStore((state) => state.skillsOverview);
  // Covers imports by dropping only. Meanwhile the import and reset buttons and the drop zone are
  // disabled.
  const [isDropping, setDropping] = useState(false);
  const [status, setStatus] = useState('');
  const book = useAssistantBook();
  const skills = overview?.skills ?? [];
  const { importSkillFolder, importSkillZip, openSkillsFolder, loadSkills, resetBuiltinSkill } =
    useSettingsStore.getState();

  // Whoever opened the dialog may have named no book, and the list would then lack this one's own choices.
  useEffect(() => void loadSkills(book?.key), [book?.key, loadSkills]);

  // Without an id all presets are reset, and with one just that skill. The label is for the
  // message only and falls back to the id.
  async function handleResetBuiltin(skillId?: string, label = skillId): Promise<void> {
    setStatus('');
    // The old status is already gone at this point, so a failed reset leaves no success message
    // behind.
    if (!(await resetBuiltinSkill(skillId, book?.key))) return;
    setStatus(skillId ? `已将「${label}」恢复为官方默认预设。` : '已恢复全部官方默认预设技能。');
  }

  async function handleDropSkillPaths(paths: string[]): Promise<void> {
    // Set before the first request, so that no second drop can start while the loop runs.
    setDropping(true);
    setStatus('');
    // The imports below call the bridge directly and not a store action, so the old error has to
    // be cleared by hand.
    setError(null);
    const names: string[] = [];
    const errors: string[] = [];
    // One path at a time, and a failure does not stop the rest. Each path ends up in `names`, in
    // `errors`, or in both.
    for (const path of paths) {
      const answer = await api.skills.importPath(path, book?.key);
      if (answer.ok) names.push(answer.data.imported.name);
      // An import that succeeds can still carry a remark, which is shown in the error banner
      // beside the success message.
      const remark = answer.ok ? answer.data.imported.remark : answer.error;
      // The file name is added only when there are several paths to tell apart. With two paths,
      // "/稿/写雪" gives "写雪：" before its remark. Splitting at both slashes covers Windows paths too.
      if (remark) errors.push(paths.length > 1 ? `${path.split(/[\\/]/).at(-1)}：${remark}` : remark);
    }
    // One reload after the loop brings in all new skills, also when some paths failed.
    await loadSkills(book?.key);
    setDropping(false);
    // This has to follow the reload, because a store request takes the current error away. An
    // empty join becomes null, so the banner is hidden.
    setError(errors.join('；') || null);
    // Names and errors can be shown together. The general message is left for the case where
    // neither came up, such as an empty list of paths.
    if (names.length > 0) setStatus(`已导入技能包：${names.join('、')}`);
    else if (errors.length === 0) setStatus('技能包导入完成。');
  }

  // Shared by the two drop zones, the large one of an empty list and the slim one above the rows,
  // so both behave alike. Neither gets an `onClick`; choosing files is left to the buttons above.
  const drop = {
    disabled: isDropping,
    onDropPaths: handleDropSkillPaths,
    onMissingPaths: () => setError('未获取到本地路径，请点击上方「导入文件夹」或「导入 .zip」。'),
  };

  return (
    <section>
      <GroupHead title="创作技能包" note="管理官方方法论预设与自定义技能包，支持直接拖入文件夹或 .zip 压缩包。" />
      <div className="option-row group-tools">
        <button
          type="button"
          className="button is-small is-primary"
          disabled={isDropping}
          onClick={() => void importSkillFolder(book?.key)}
        >
          <FolderPlus className="icon" />
          导入文件夹
        </button>
        <button
          type="button"
          className="button is-small"
          disabled={isDropping}
          onClick={() => void importSkillZip(book?.key)}
        >
          <FileZip className="icon" />
          导入 .zip
        </button>
        <button
          type="button"
          className="button is-small"
          title={overview?.skillsDir}
          onClick={() => void openSkillsFolder()}
        >
          <FolderOpen className="icon" />
          打开目录
        </button>
        <button
          type="button"
          className="button is-small is-quiet is-aside"
          title="恢复全部 4 套官方默认预设技能（若曾删除或修改将重置）"
          disabled={isDropping}
          onClick={() => void handleResetBuiltin()}
        >
          <ArrowCounterClockwise className="icon" />
          恢复全部官方预设
        </button>
      </div>
      <SuccessNote>{status}</SuccessNote>
      <Unread list="skillsOverview" name="创作技能包" bookKey={book?.key} />
      {skills.length === 0 ? (
        overview && (
          <DropZoneBox {...drop} ariaLabel="拖入技能文件夹或 .zip 压缩包以导入" className="state">
            <PuzzlePiece className="icon" />
            <b>{isDropping ? '正在导入技能包…' : '拖入技能文件夹或 .zip 包'}</b>
            <p>将包含 SKILL.md 的目录或 .zip 压缩包拖入此处即可自动导入，或点击「恢复全部官方预设」找回默认技能。</p>
          </DropZoneBox>
        )
      ) : (
        <>
          <DropZoneBox {...drop} ariaLabel="拖入新的技能文件夹或 .zip 压缩包">
            <TrayArrowDown className="icon" />
            {isDropping ? '正在导入技能包…' : '将新的技能文件夹或 .zip 压缩包拖放到此处快速导入'}
          </DropZoneBox>
          <ul className="entries">
            {skills.map((skill) => (
              <Skill
                key={skill.id}
                skill={skill}
                book={book}
                onReset={() => void handleResetBuiltin(skill.id, skill.name)}
              />
            ))}
          </ul>
        </>
      )}
    </section>
  );
}

/** The next request takes it away, whichever way it was made. */
const setError = (errorMessage: string | null) => useSettingsStore.setState({ errorMessage });

/**
 * A skill with nine files shows the first six and then "+3". The id stands in front of them and is
 * not counted.
 */
const MAX_SHOWN_FILES = 6;

/**
 * Draws one row and keeps no state: every switch goes to the store, and the row changes when the
 * list does. Resetting is passed in because its status message belongs to the parent.
 */
function Skill({ skill, book, onReset }: { skill: SkillSummary; book: Book | null; onReset(): void }) {
  // `enabledForBook` is the book's own choice, with null for following the global switch.
  // `effectiveEnabled` is the result of both and arrives ready-made, so the row does not work it
  // out again.
  const { id, name, description, files, enabledGlobally, enabledForBook, effectiveEnabled } = skill;
  const { deleteSkill, setSkillGlobalEnabled, setSkillBookEnabled } = useSettingsStore.getState();
  // The global switch stays usable without a book, while the choice for one book appears only when
  // there is one. The two are separate settings, so a book that has disabled the skill keeps that
  // choice when the global switch is turned on.
  return (
    <li className="entry">
      <div className="entry-name">
        <b className="cut" title={name}>
          {name}
        </b>
        {skill.builtInPreset && (
          <>
            <span className="tag is-plain">官方预设</span>
            <span
              className="tag is-plain"
              title="官方预设仅在绑定它的创作模式下按需激活，不会在自由协作模式中额外占用上下文"
            >
              模式绑定触发
            </span>
          </>
        )}
        {skill.customizedFromPreset && <span className="tag is-warning">已自定义修改</span>}
        <span className={`sign ${effectiveEnabled ? 'is-success' : ''}`}>
          {effectiveEnabled ? '当前作品已启用' : '已停用'}
        </span>
      </div>
      <div className="entry-tools">
        {skill.builtInPreset && (
          <button type="button" className="tool" title="将此内置预设技能恢复为官方默认内容" onClick={onReset}>
            恢复默认
          </button>
        )}
        <IconButton icon={Trash} title="移除此技能包" onClick={() => void deleteSkill(id, book?.key)} />
      </div>
      <div className="is-whole">
        <p className="entry-note">{description}</p>
        <div className="entry-tags">
          {[id, ...files.slice(0, MAX_SHOWN_FILES)].map((token) => (
            <PathToken key={token} mono>
              {token}
            </PathToken>
          ))}
          {files.length > MAX_SHOWN_FILES && <span className="badge">+{files.length - MAX_SHOWN_FILES}</span>}
        </div>
      </div>
      <div className="entry-row">
        <SwitchToggle
          size="sm"
          label="全局默认启用"
          checked={enabledGlobally}
          onChange={(on) => void setSkillGlobalEnabled(id, on, book?.key)}
        />
        {book && (
          <BookChoice
            name={name}
            bookTitle={book.title}
            labels={['跟随全局', '本书强制启用', '本书禁用']}
            value={enabledForBook}
            onChange={(enabled) => void setSkillBookEnabled(book.key, id, enabled)}
          />
        )}
      </div>
    </li>
  );
}
