import japanese from 'element-plus/es/locale/lang/ja.mjs'

const { datepicker, messagebox } = japanese.el
const prompt = (unit: string) => `矢印キーで${unit}を選び、Enterキーで決定します`

/** The component kit has no Japanese for what it says to screen readers: here it is for the parts in use. */
export default {
  ...japanese,
  el: {
    ...japanese.el,
    datepicker: {
      ...datepicker,
      dateTablePrompt: prompt('日'),
      monthTablePrompt: prompt('月'),
      quarterTablePrompt: prompt('四半期'),
      yearTablePrompt: prompt('年'),
      selectedDate: '選択中の日付',
      weeksFull: {
        sun: '日曜日',
        mon: '月曜日',
        tue: '火曜日',
        wed: '水曜日',
        thu: '木曜日',
        fri: '金曜日',
        sat: '土曜日',
      },
    },
    inputNumber: { decrease: '減らす', increase: '増やす' },
    messagebox: { ...messagebox, close: 'このダイアログを閉じる' },
  },
}
