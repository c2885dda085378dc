import type { Language } from '../src/shared/message-lookup'
import { LOCKED } from '../src/shared/pdf-composer/locked'

/** Chinese reasons stay as they are, but for one that would lead to the wrong device. */
type Words = Record<Exclude<Language, 'zh-CN'>, string> & { 'zh-CN'?: string }

const NO_ANSWER: Words = {
  'zh-HK': '打印機未開機或未連接網絡，請檢查電源和網絡線',
  'en-US': 'The printer is off or not on the network. Check its power and network cable.',
  'ja-JP': 'プリンタにつながりません。プリンタの電源とLANケーブルを確認してください。',
  'ko-KR': '프린터에 연결할 수 없습니다. 프린터 전원과 랜선을 확인해 주세요.',
}

/**
 * What the main process gives as a reason, by how it begins, and what it means to whoever stands at the printer:
 * what is wrong, then what to do. The first that fits counts. `{name}` is a group of the sign.
 */
export const REASONS: [sign: RegExp, words: Words][] = [
  [
    /打印机已在 Windows 中暂停/,
    {
      'zh-HK': '打印機已在 Windows 中暫停，請在 Windows 中恢復打印',
      'en-US': 'The printer is paused in Windows. Resume it there.',
      'ja-JP': 'プリンタがWindowsで一時停止中です。Windowsで再開してください。',
      'ko-KR': '프린터가 Windows에서 일시 중지되었습니다. Windows에서 재개해 주세요.',
    },
  ],
  [
    /(打印机)?缺纸/,
    {
      'zh-HK': '缺紙，請放入紙張',
      'en-US': 'Out of paper. Add paper.',
      'ja-JP': '用紙切れです。補給してください。',
      'ko-KR': '용지가 없습니다. 용지를 넣어 주세요.',
    },
  ],
  [
    /纸张(不足|快用完)/,
    {
      'zh-HK': '紙張即將用完，請補充紙張',
      'en-US': 'Paper is low. Add paper.',
      'ja-JP': '用紙が残りわずかです。補給してください。',
      'ko-KR': '용지가 얼마 남지 않았습니다. 용지를 넣어 주세요.',
    },
  ],
  [
    /纸张出现问题/,
    {
      'zh-HK': '紙張有問題，請檢查紙張',
      'en-US': 'Something is wrong with the paper. Check it.',
      'ja-JP': '用紙に問題があります。用紙を確認してください。',
      'ko-KR': '용지에 문제가 있습니다. 용지를 확인해 주세요.',
    },
  ],
  [
    /卡纸/,
    {
      'zh-HK': '卡紙，請取出卡住的紙張',
      'en-US': 'Paper jam. Remove the jammed paper.',
      'ja-JP': '紙詰まりです。詰まった用紙を取り除いてください。',
      'ko-KR': '용지가 걸렸습니다. 걸린 용지를 빼 주세요.',
    },
  ],
  [
    /盖子打开|打印机前盖或侧盖打开/,
    {
      'zh-HK': '打印機機蓋未關好，請關上',
      'en-US': 'A cover is open. Close it.',
      'ja-JP': 'カバーが開いています。閉じてください。',
      'ko-KR': '덮개가 열려 있습니다. 닫아 주세요.',
    },
  ],
  [
    /墨粉已用完|无墨粉/,
    {
      'zh-HK': '碳粉已用完，請更換碳粉盒',
      'en-US': 'Out of toner. Replace the cartridge.',
      'ja-JP': 'トナー切れです。交換してください。',
      'ko-KR': '토너가 없습니다. 토너를 교체해 주세요.',
    },
  ],
  [
    /墨粉不足/,
    {
      'zh-HK': '碳粉不足，請更換碳粉盒',
      'en-US': 'Toner is low. Replace the cartridge.',
      'ja-JP': 'トナーが残りわずかです。交換してください。',
      'ko-KR': '토너가 부족합니다. 토너를 교체해 주세요.',
    },
  ],
  [
    /出纸槽已满|输出纸盒已满/,
    {
      'zh-HK': '出紙盤已滿，請取走已打印的紙張',
      'en-US': 'The output tray is full. Take the prints out.',
      'ja-JP': '排紙トレイがいっぱいです。印刷物を取り出してください。',
      'ko-KR': '출력 용지함이 가득 찼습니다. 인쇄물을 꺼내 주세요.',
    },
  ],
  [
    /(打印机)?需要(维护|服务)/,
    {
      'zh-HK': '打印機需要維修，請聯絡技術支援',
      'en-US': 'The printer needs service. Contact technical support.',
      'ja-JP': 'プリンタの点検が必要です。サポートに連絡してください。',
      'ko-KR': '프린터 점검이 필요합니다. 기술 지원에 문의해 주세요.',
    },
  ],
  [
    /打印机内存不足/,
    {
      'zh-HK': '打印機記憶體不足，請重啟打印機',
      'en-US': 'The printer is out of memory. Restart it.',
      'ja-JP': 'プリンタのメモリが足りません。プリンタを再起動してください。',
      'ko-KR': '프린터 메모리가 부족합니다. 프린터를 다시 켜 주세요.',
    },
  ],
  [
    /打印机需要手动进纸/,
    {
      'zh-HK': '打印機正等待手動送紙，請放入紙張',
      'en-US': 'The printer waits for paper in its manual feed. Insert a sheet.',
      'ja-JP': '手差し給紙を待っています。用紙を差し込んでください。',
      'ko-KR': '수동 급지를 기다리고 있습니다. 용지를 넣어 주세요.',
    },
  ],
  [
    /共享打印机(的主机|宿主)"(?<host>[^"]+)"/,
    {
      'zh-HK': '共用此打印機的電腦「{host}」未開機或未連線，請先檢查該電腦',
      'en-US': 'The PC "{host}" that shares this printer is off or offline. Check that PC.',
      'ja-JP': '共有元のパソコン「{host}」につながりません。電源とネットワークを確認してください。',
      'ko-KR': '프린터를 공유하는 컴퓨터 "{host}"에 연결할 수 없습니다. 그 컴퓨터를 확인해 주세요.',
    },
  ],
  [
    /共享打印机(的主机|宿主)|宿主电脑/,
    {
      'zh-HK': '共用此打印機的電腦未開機或未連線，請先檢查該電腦',
      'en-US': 'The PC that shares this printer is off or offline. Check that PC.',
      'ja-JP': '共有元のパソコンにつながりません。電源とネットワークを確認してください。',
      'ko-KR': '프린터를 공유하는 컴퓨터에 연결할 수 없습니다. 그 컴퓨터를 확인해 주세요.',
    },
  ],
  [/网络打印机未开机/, { ...NO_ANSWER, 'zh-CN': '打印机未开机或未联网，请检查打印机的电源和网线' }],
  [/网络打印机/, NO_ANSWER],
  [
    /找不到打印机地址\((?<host>.+?)\)/,
    {
      'zh-HK': '找不到打印機位址（{host}），請檢查打印機的 IP 設定',
      'en-US': 'There is no printer at {host}. Check its IP settings.',
      'ja-JP': 'プリンタのアドレス（{host}）が見つかりません。IP設定を確認してください。',
      'ko-KR': '프린터 주소({host})를 찾을 수 없습니다. IP 설정을 확인해 주세요.',
    },
  ],
  [
    /电脑网络不通/,
    {
      'zh-HK': '電腦未連接網絡，請檢查網絡線或 Wi-Fi',
      'en-US': 'This PC has no network. Check its cable or Wi-Fi.',
      'ja-JP':
        'このパソコンがネットワークにつながっていません。LANケーブルかWi-Fiを確認してください。',
      'ko-KR': '이 컴퓨터가 네트워크에 연결되어 있지 않습니다. 랜선이나 Wi-Fi를 확인해 주세요.',
    },
  ],
  [
    /系统(中未找到该打印机|未检测到任何打印机)/,
    {
      'zh-HK': 'Windows 中找不到此打印機，請重新安裝',
      'en-US': 'Windows does not have this printer. Install it again.',
      'ja-JP': 'Windowsにこのプリンタがありません。インストールし直してください。',
      'ko-KR': 'Windows에 이 프린터가 없습니다. 다시 설치해 주세요.',
    },
  ],
  [
    /该打印机已从本机移除或未连接|(打印机)?(已?脱机|离线|连接断开)/,
    {
      'zh-HK': '打印機離線，請檢查電源和連接線',
      'en-US': 'The printer is offline. Check its power and cable.',
      'ja-JP': 'プリンタがオフラインです。電源とケーブルを確認してください。',
      'ko-KR': '프린터가 오프라인입니다. 전원과 케이블을 확인해 주세요.',
    },
  ],
  [
    /打印机近期打印连续失败/,
    {
      'zh-HK': '打印機連續打印失敗，請檢查打印機，稍後會自動重試',
      'en-US': 'Several prints have failed. Check the printer; it is tried again soon.',
      'ja-JP': '印刷が続けて失敗しました。プリンタを確認してください。まもなく再試行します。',
      'ko-KR': '인쇄가 연속으로 실패했습니다. 프린터를 확인해 주세요. 곧 다시 시도합니다.',
    },
  ],
  [
    /(打印机)?(处于异常监控|出错|硬件异常|状态(检测)?异常)|硬件出现问题|停止打印|未知错误/,
    {
      'zh-HK': '打印機有異常，請檢查打印機',
      'en-US': 'The printer has an error. Check the printer.',
      'ja-JP': 'プリンタに異常があります。プリンタを確認してください。',
      'ko-KR': '프린터에 이상이 있습니다. 프린터를 확인해 주세요.',
    },
  ],
  // Whatever was asked gave no answer that says how the printer is.
  [
    /无法查询打印机状态|打印机(状态|探测|检查|健康检查)|多次探测|探测窗口期|硬件状态不确定|WMI状态|状态码|快通道|本地共享打印机状态/,
    {
      'zh-HK': '無法得知打印機的狀態，請檢查打印機，或重新啟動電腦',
      'en-US': "The printer's state is unknown. Check the printer, or restart this PC.",
      'ja-JP': 'プリンタの状態がわかりません。プリンタを確認するか、パソコンを再起動してください。',
      'ko-KR': '프린터 상태를 알 수 없습니다. 프린터를 확인하거나 컴퓨터를 다시 시작해 주세요.',
    },
  ],
  [
    /应用更新强制中断/,
    {
      'zh-HK': '軟件更新中斷了打印，請重試',
      'en-US': 'An app update interrupted this order. Retry it.',
      'ja-JP': 'アプリの更新で印刷が中断されました。再試行してください。',
      'ko-KR': '소프트웨어 업데이트로 인쇄가 중단되었습니다. 재시도해 주세요.',
    },
  ],
  [
    new RegExp(Object.values(LOCKED).join('|')),
    {
      'zh-HK': '檔案已加密，請顧客移除密碼後重新上載',
      'en-US': 'The file is locked. Ask the customer to remove its password.',
      'ja-JP': 'ファイルがパスワードで保護されています。解除をお客様に依頼してください。',
      'ko-KR': '파일이 비밀번호로 잠겨 있습니다. 고객에게 비밀번호 제거를 요청해 주세요.',
    },
  ],
  [
    /PDF文件损坏|图片无法打印/,
    {
      'zh-HK': '檔案損壞或過大，請顧客提供另一個檔案',
      'en-US': 'The file is damaged or too large. Ask the customer for another one.',
      'ja-JP': 'ファイルが破損しているか、大きすぎます。別のファイルをお客様に依頼してください。',
      'ko-KR': '파일이 손상되었거나 너무 큽니다. 고객에게 다른 파일을 요청해 주세요.',
    },
  ],
  [
    /页码范围 (?<pages>.*) 不含任何页面/,
    {
      'zh-HK': '檔案沒有第 {pages} 頁，請向顧客確認頁碼',
      'en-US': 'The file has no pages {pages}. Ask the customer which to print.',
      'ja-JP': 'ファイルに{pages}ページがありません。印刷するページをお客様に確認してください。',
      'ko-KR': '파일에 {pages}페이지가 없습니다. 인쇄할 페이지를 고객에게 확인해 주세요.',
    },
  ],
  [
    /订单项缺少文件路径信息/,
    {
      'zh-HK': '訂單缺少此檔案，請顧客重新下單',
      'en-US': 'The order came without this file. Ask the customer to order again.',
      'ja-JP': '注文にこのファイルがありません。もう一度注文するようお客様に依頼してください。',
      'ko-KR': '주문에 이 파일이 없습니다. 고객에게 다시 주문하도록 요청해 주세요.',
    },
  ],
  [
    /文件(状态检查失败|读取失败|预检失败)/,
    {
      'zh-HK': '無法讀取檔案，請重試',
      'en-US': 'The file cannot be read. Please try again.',
      'ja-JP': 'ファイルを読み取れません。もう一度お試しください。',
      'ko-KR': '파일을 읽을 수 없습니다. 다시 시도해 주세요.',
    },
  ],
]
