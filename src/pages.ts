/* The table of all pages with their titles and options, and the types of the queries that open them. */
import type { TabNumber } from './common/tabs'
import type { KindPages } from './core/kinds'
import type { PageOptions } from './platform/pages'
import type { QueryInput } from './platform/types'

/**
 * Adds two flags to the general page options. Each flag is either true or left out, so a row
 * switches a flag off by not naming it. The flags are independent: `offline` does not cancel
 * `hazard`, and the shared options for field staff set both.
 */
interface Options extends PageOptions {
  /**
   * The page needs the dictionaries and the user's record from the hazard side. If they are missing, the app requests
   * them and waits a few seconds before it opens the page.
   */
  hazard?: true
  /** The page works offline, with the data on the phone. */
  offline?: true
}
/**
 * One row of the page table. The order matters, because `pageOptionsOf` reads the route at index 0
 * and the options at index 2. The tuple must be readonly: `as const` makes every row below
 * readonly, and a readonly tuple does not satisfy a mutable one. The options may be left out, as
 * in the row of 'pages/message/messagedetail/messageDetail', but the title may not; a page without
 * a title has ''.
 */
type Row = readonly [route: string, title: string, options?: Options]

// Options that many pages share. `field`: pages of field staff, which also work offline.
const blue: Options = { bar: 'blue' }
/**
 * Rows that name this constant share one object, so code that changed the options of one such page
 * while the app runs would change them for all the others too. A page that needs one more option
 * gets an object of its own in its row, for example { hazard: true, bar: 'none' }.
 */
const hazard: Options = { hazard: true }
/**
 * Rows that need more than these two flags spread this object and add to it. For example, {
 * ...field, bar: 'none' } gives { hazard: true, offline: true, bar: 'none' } for
 * 'pages/application/application'. The spread makes a new object, so the addition does not reach
 * the other pages that use `field`.
 */
const field: Options = { hazard: true, offline: true }
/**
 * For pages that need the hazard data but do not work offline. A page with this button that also
 * works offline must not use it: 'pages/application/dataCollection/dataCollection' spreads `field`
 * and names the same button itself.
 */
const add: Options = { hazard: true, buttons: ['新增'] }
/**
 * The result is { hazard: true, offline: true, buttons: ['保存'] }. The forms below
 * 'dataCollection/common' use it, while the forms of the same names below 'AuditList/common' use
 * plain `field` and so have no save button. `field` must be declared above this line, because the
 * spread reads it at once.
 */
const fieldSave: Options = { ...field, buttons: ['保存'] }
/**
 * Differs from `fieldSave` only by the missing `offline` flag, so a page that must also save
 * without a connection needs `fieldSave`. Where a row spreads this object, as for
 * 'pages/application/qcqf/BZDetail/BZDetail', the button stays and the row adds its
 * `internalKeys`. A row that named `buttons` after the spread would replace the list, not extend
 * it.
 */
const save: Options = { hazard: true, buttons: ['保存'] }
/**
 * For pages where the choice is confirmed with a button in addition to the list itself, such as
 * 'pages/application/dutylog/dutyPeople'. Not every selection page has it:
 * 'pages/application/qcqf/selectZRR/selectZRR' uses plain `hazard`, and
 * 'pages/application/qcqf/selectQCQFR/selectQCQFR' uses `add`.
 */
const choose: Options = { hazard: true, buttons: ['选择'] }

/**
 * All pages: the route (the file below src/), the title, and the options. Without options, a page has a white title bar
 * and no buttons. The first row is the entry page.
 */
const rows = [
  ['pages/login/login', '', { bar: 'none', quit: true, from: 'bottom' }],
  ['pages/login/phoneLogin', '', { bar: 'none', from: 'bottom' }],
  ['pages/login/common/Forget', '忘记密码', blue],
  ['pages/login/common/identityAuth', '人脸识别', { bar: 'blue', internalKeys: ['data'] }],
  ['pages/index', '', { bar: 'none' }],
  ['pages/main/main', '首页', { quit: true, tab: true }],
  ['pages/main/maindetail/testRegistration/testRegistration', '考试报名', blue],
  ['pages/main/maindetail/commitment', '报名', blue],
  ['pages/main/maindetail/Institutions', '培训机构', blue],
  ['pages/main/maindetail/InstitutionsDetail', '培训机构详情', blue],
  ['pages/main/maindetail/detailinfo', '报名详情', blue],
  ['pages/main/maindetail/notice/notice', '通知公告', blue],
  ['pages/main/maindetail/noticeDetail', '通知公告详情', blue],
  ['pages/main/maindetail/traininfo', '报名信息', blue],
  ['pages/main/maindetail/applyinfo', '报名', { bar: 'blue', internalKeys: ['data'] }],
  ['pages/main/maindetail/practicalinfo', '课程详情', blue],
  ['pages/user/user', '', { bar: 'none', quit: true, tab: true }],
  ['pages/user/userKpy', '', { bar: 'none' }],
  ['pages/user/changepassword', '修改密码', blue],
  ['pages/user/myApply/myApply', '报名', blue],
  ['pages/user/userInfo/userInfo', '个人信息', blue],
  ['pages/user/Guiji/Guiji', '轨迹记录', hazard],
  ['pages/user/myTodo/myTodo', '我的待办', { hazard: true, buttons: ['离线', '刷新'] }],
  ['pages/user/processed/processed', '已处理', hazard],
  ['pages/user/approve/approve', '审批', hazard],
  ['pages/user/Screening/Screening', '巡排查', fieldSave],
  ['pages/user/Update/Update', '变更', save],
  ['pages/user/WriteOff/WriteOff', '核销', save],
  ['pages/user/ShenPiDetail/ShenPiDetail', '审批详情', { hazard: true, ground: '#f2f2f2', internalKeys: ['item'] }],
  [
    'pages/user/ShenPi/ShenPi',
    '审核意见',
    { hazard: true, internalKeys: ['GUID', 'DISASTERNAME', 'status', 'reason'] },
  ],
  ['pages/user/ShenPi/userSelect/userSelect', '用户选择', hazard],
  ['pages/user/Screening/detail', '巡查详情', hazard],
  ['pages/user/offlineData/offlineData', '离线数据', { ...field, buttons: ['上传', '下载'] }],
  ['pages/user/performance/performance', '成绩管理', blue],
  ['pages/user/certificate/certificate', '证件详情', { bar: 'blue', internalKeys: ['certificateUrl'] }],
  ['pages/user/certificate/cardList', '证件查看', blue],
  ['pages/mapview/mapview', '', { hazard: true, bar: 'none', native: true, from: 'bottom' }],
  ['pages/mapview/jcwaring/jcwaringdetail', '监测预警详情', hazard],
  ['pages/mapview/jcwaring/qxyjdetail', '雨量数据详情', hazard],
  ['pages/mapview/jcwaring/jcdDetail', '监测点详情', hazard],
  ['pages/mapview/jcwaring/jcdEdit', '巡查记录详情', hazard],
  ['pages/mapview/jcwaring/sbDetail', '设备详情', hazard],
  ['pages/application/application', '', { ...field, bar: 'none' }],
  ['pages/message/message', '消息通知', blue],
  ['pages/message/messagedetail/messageDetail', '消息详情'],
  ['pages/message/messagedetail/meteorologicaldetail', '气象预警详情', hazard],
  ['pages/message/messagedetail/monitordetail', '监测预警详情', hazard],
  ['pages/application/disasterreport/disasterreport', '灾情上报', add],
  ['pages/application/disasterreport/adddisaster', '新增', { hazard: true, internalKeys: ['data'] }],
  ['pages/application/disasterreport/disasterdetail', '灾险情详情', hazard],
  ['pages/application/disasterreport/xzdisaster/selectdisaster', '选择隐患点', hazard],
  ['pages/application/disasterreport/disasterdetailtabs/qfqcTab', '防灾预案表', hazard],
  ['pages/application/disasterreport/disasterdetailtabs/preventionplan', '预防预案表', hazard],
  ['pages/application/disasterreport/disasterdetailtabs/mbworkcard', '明白工作卡', hazard],
  [
    'pages/application/disasterreport/disasterdetailtabs/bzmbcard',
    '避灾明白卡',
    { hazard: true, internalKeys: ['news', 'planobj', 'formInfo', 'wkobj'] },
  ],
  ['pages/application/disasterreport/disasterdetailtabs/moveavoid', '搬迁避让', hazard],
  ['pages/application/disasterreport/disasterdetailtabs/manageproject', '治理工程', hazard],
  ['pages/application/disasterreport/disasterdetailtabs/bzmblist', '避灾明白卡列表', hazard],
  ['pages/application/disasterreport/disasterdetailtabs/moveavoidlist', '搬迁避让列表', hazard],
  ['pages/application/disasterreport/disasterdetailtabs/manageprojectlist', '治理工程列表', hazard],
  ['pages/application/qcqf/qcqfList', '两卡一表', add],
  ['pages/application/qcqf/LkybManage/LkybManage', '两卡一表', save],
  ['pages/application/qcqf/selectBH/selectBH', '选择灾害点', hazard],
  ['pages/application/qcqf/selectZRR/selectZRR', '行政体系责任人选择', hazard],
  ['pages/application/qcqf/selectQCQFR/selectQCQFR', '群测群防人员选择', add],
  ['pages/application/qcqf/addQCQFR/addQCQFR', '添加群测群防人', save],
  [
    'pages/application/qcqf/BZDetail/BZDetail',
    '避灾明白卡',
    { ...save, internalKeys: ['data', 'JBData', 'FZYAData', 'GZMBData', 'unsaved'] },
  ],
  ['pages/application/qcqf/qcqfSB', '数据上报', hazard],
  ['pages/application/qcqf/qcqfCollection', '采集类型', hazard],
  ['pages/application/qcqf/qcqfCollectionHGQC', '宏观巡查', hazard],
  ['pages/application/qcqf/qcqfPeople', '人员选择', choose],
  ['pages/application/qcqf/qcqfCollectionSJSB', '', hazard],
  ['pages/application/qcqf/qcqfDetail', '', hazard],
  ['pages/application/qcqf/qcqfdetail/hgjcdata', '宏观巡查', hazard],
  ['pages/application/qcqf/qcqfdetail/lfDetail', '裂缝详情', hazard],
  ['pages/application/qcqf/qcqfdetail/hgcommondata', '详情', hazard],
  ['pages/application/qcqf/qcqfdetail/hgcommonList', '详情', hazard],
  ['pages/application/qcqf/qcqfdetail/zyjcdetail', '专业监测', hazard],
  ['pages/application/qcqf/qcqfdetail/qcqfequipment', '群测群防装备', hazard],
  ['pages/application/qcqf/qcqfdetail/dzzhsc', '地质灾害三查', hazard],
  ['pages/application/qcqf/qcqfdetail/dezhscdetail', '地质灾害三查详情', hazard],
  ['pages/application/qcqf/qcqfdetail/yjyllist', '应急演练', hazard],
  ['pages/application/qcqf/qcqfdetail/yjyldetail', '应急演练详情', hazard],
  ['pages/application/qcqf/qcqfdetail/yjhedging', '应急避险', hazard],
  ['pages/application/dutylog/dutylogList', '值班日志', add],
  ['pages/application/dutylog/dutylogAdd', '值班日志', hazard],
  ['pages/application/dutylog/dutyTable', '值班表', hazard],
  ['pages/application/dutylog/dutylogDetail', '值班日志', hazard],
  ['pages/application/dutylog/dutyPeople', '值班人员选择', choose],
  ['pages/application/dutylog/dutyCity', '日志接收', choose],
  ['pages/application/messageBoard/messageBoardList', '协管协防留言板', { hazard: true, buttons: ['提问'] }],
  ['pages/application/messageBoard/messageBoardAdd', '协管协防留言板', hazard],
  ['pages/application/messageBoard/messageBoardDetail', '协管协防留言板', { hazard: true, buttons: ['回复'] }],
  ['pages/application/messageBoard/messageBoardAnswer', '回复', hazard],
  ['pages/application/addressbook/addressbook', '通讯录', hazard],
  ['pages/application/addressbook/peopdetail', '个人信息', { hazard: true, internalKeys: ['data'] }],
  // These query values may only come from the previous page. Otherwise a link from outside the app could show one
  // hazard point and save the decision for another.
  [
    'pages/application/AuditList/common/AuditListDetail/AuditListDetail',
    '审批详情',
    { hazard: true, internalKeys: ['GUID', 'DISASTERNAME'] },
  ],
  ['pages/application/AuditList/AuditList', '审批', hazard],
  ['pages/application/AuditList/common/detail/detail', '详情', hazard],
  ['pages/application/AuditList/common/slopeForm/slopeForm', '斜坡', field],
  ['pages/application/AuditList/common/landSlipForm/landSlipForm', '滑坡', field],
  ['pages/application/AuditList/common/debrisflowForm/debrisflowForm', '泥石流', field],
  ['pages/application/AuditList/common/avalancheForm/avalancheForm', '崩塌', field],
  ['pages/application/AuditList/common/landSettlementForm/landSettlementForm', '地面沉降', field],
  ['pages/application/AuditList/common/landCrackForm/landCrackForm', '地裂缝', field],
  ['pages/application/AuditList/common/collapseFrom/collapseFrom', '地面塌陷', field],
  ['pages/application/fzknowledge/fzknowledgelist', '防灾知识', add],
  ['pages/application/fzknowledge/addfzknowledge', '防灾知识新增', hazard],
  ['pages/application/fzknowledge/fzknowledgedetail', '防灾知识详情', hazard],
  ['pages/application/forecastwarning/forecastwarninglist', '预报预警', add],
  ['pages/application/forecastwarning/addforecastwarning', '新增预报预警', hazard],
  ['pages/application/forecastwarning/forecastwarningdetail', '预报预警详情', hazard],
  ['pages/application/daka/daka', '打卡签到', hazard],
  ['pages/application/daka/calendar', '打卡日历', hazard],
  ['pages/application/dataCollection/dataCollection', '地灾数据采集', { ...field, buttons: ['新增'] }],
  ['pages/application/dataCollection/selectXM', '项目类型', field],
  ['pages/application/dataCollection/setRange', '灾害体范围', field],
  ['pages/application/dataCollection/hazardType/hazardType', '新增', field],
  ['pages/application/dataCollection/common/CreateCodeWaterIndex/CreateCodeWaterIndex', '获取统一编号', field],
  ['pages/application/dataCollection/common/landSlipForm/landSlipForm', '滑坡', fieldSave],
  ['pages/application/dataCollection/common/avalancheForm/avalancheForm', '崩塌', fieldSave],
  ['pages/application/dataCollection/common/debrisflowForm/debrisflowForm', '泥石流', fieldSave],
  ['pages/application/dataCollection/common/collapseFrom/collapseFrom', '地面塌陷', fieldSave],
  ['pages/application/dataCollection/common/landCrackForm/landCrackForm', '地裂缝', fieldSave],
  ['pages/application/dataCollection/common/landSettlementForm/landSettlementForm', '地面沉降', fieldSave],
  ['pages/application/dataCollection/common/slopeForm/slopeForm', '斜坡', fieldSave],
  ['pages/application/noticemessage/noticemessagelist', '信息发布', add],
  ['pages/application/noticemessage/noticemessagedetail', '信息发布详情', hazard],
  ['pages/application/noticemessage/addnoticemessage', '信息发布', hazard],
  ['pages/application/monitorinfo/monitorinfolist', '群测群防巡查', add],
  ['pages/application/monitorinfo/monitorinfoadd', '新增群测群防巡查', hazard],
  ['pages/application/monitorinfo/monitorinfoaddNSL', '新增群测群防巡查', hazard],
  ['pages/application/monitorinfo/monitorinfoaddHP', '新增群测群防巡查', hazard],
  ['pages/application/monitorinfo/monitorinfodetail', '群测群防巡查详情', hazard],
  ['pages/application/monitorinfo/monitorinfodetailHP', '群测群防巡查详情', hazard],
  ['pages/application/monitorinfo/monitorinfoLfData', '裂缝信息详情', hazard],
  ['pages/application/hazardMap/hazardMap', '灾害地图', hazard],
  ['pages/application/onCheck/onCheck', '核查', field],
  ['pages/application/onCheck/examine/examine', '核查', { ...field, internalKeys: ['GUID'] }],
  ['pages/application/onCheck/checked/checked', '核查', field],
  ['pages/application/downLoad/downLoad', '', { hazard: true, bar: 'none' }],
  ['pages/practical/recordinfo', '打卡记录', blue],
  ['pages/practical/practical', '实操', blue],
  ['pages/practical/PayCost/PayCost', '缴费', blue],
  ['pages/application/Screen/Screen', '巡排查', field],
  ['pages/application/Screen/bgScreen/bgScreen', '变更申请表', save],
  ['pages/application/Screen/tabForm/tabForm', '新增申请表', { ...field, buttons: ['提交'] }],
  ['pages/application/Screen/WorkList/WorkList', '任务列表', field],
  ['pages/application/infoDisclosure/infoDisclosure', '信息公开', hazard],
  ['pages/application/infoDisclosure/newsDetail', '信息详情', hazard],
  ['pages/application/consultation/consultationList', '技术会商', add],
  ['pages/application/consultation/addConversation', '创建会商', hazard],
  ['pages/application/consultation/Contacts', '选择联系人', hazard],
  ['pages/application/consultation/conversationDetail', '会商详情', { hazard: true, buttons: ['详情'] }],
  ['pages/train/train', '培训', { quit: true, tab: true }],
  ['pages/train/SignIn/SignIn', '签到', blue],
  ['pages/train/Problem/Problem', '答题中', blue],
  ['pages/exam/exam', '考试', { bar: 'blue', quit: true, tab: true }],
  ['pages/mainkpy/mainKpy', '首页', blue],
  ['pages/mainkpy/kpyDetail/examTask', '考评任务', blue],
  ['pages/mainkpy/kpyDetail/announcements', '通知公告', blue],
  ['pages/register/register', '注册', blue],
  ['pages/register/identityAuth', '人脸识别', { bar: 'blue', internalKeys: ['Type', 'userName', 'PhoneParam'] }],
  ['pages/register/faceIdentity', '人脸识别', blue],
  ['pages/register/ServerData', '服务条款', blue],
  ['pages/appraisal/appraisalYKP', '已考评', blue],
  ['pages/appraisal/detail/detailDPF', '待考评', blue],
  ['pages/appraisal/detail/Operat', '考评科目', blue],
  ['pages/appraisal/detail/OperatPrint', '考评科目', blue],
  ['pages/appraisal/detail/identityAuth', '人脸识别', { bar: 'blue', internalKeys: ['data'] }],
  ['pages/appraisal/detail/detailDPFX', '待考评', blue],
  ['pages/appraisal/detail/detailYPF', '已考评', blue],
  ['pages/appraisal/appraisalDPF', '考评', blue],
  ['pages/appraisal/appraisal', '考评', blue],
  ['pages/theory/theory', '理论', blue],
  ['pages/theory/common/viewDetail', '观看中', blue],
  ['pages/training/detail/trainingdetail', '理论培训详情', blue],
  ['pages/training/detail/recordinfo', '签到记录', blue],
  ['pages/training/training', '理论', blue],
  ['pages/score/score', '评分', blue],
] as const satisfies readonly Row[]

/**
 * The same array as `rows`, but with a wider type. `rows` keeps the exact text of each route,
 * which `TableRoutes` needs; there, a row without options is a tuple of two elements, and reading
 * its index 2 would not compile. Seen as `Row`, each row has an optional third element, and a
 * route is any string. The first row must stay first, because it is the entry page.
 */
export const pageTable: readonly Row[] = rows
/**
 * Looks for the first row whose route is exactly equal, including upper and lower case. A route
 * with a leading slash, a query or the ending ".vue" is therefore not found. An unknown route and
 * a row without options both give {}, so the result does not tell whether a page exists. For
 * 'pages/user/myTodo/myTodo' the result is { hazard: true, buttons: ['离线', '刷新'] }. This is the
 * object from the table and not a copy, so callers must not change it.
 */
export const pageOptionsOf = (route: string): Options => pageTable.find((row) => row[0] === route)?.[2] ?? {}

/**
 * Query types of the pages that are opened most often. The compiler checks these queries; any other page accepts every
 * query.
 */
interface Queries extends KindPages<'dataCollection', SurveyQuery>, KindPages<'AuditList', RecordQuery> {
  'pages/index': { data?: TabNumber; Type?: string }
  'pages/main/maindetail/InstitutionsDetail': { id: string }
  'pages/main/maindetail/noticeDetail': { ID: string }
  'pages/main/maindetail/practicalinfo': { id: string; booked?: 1 }
  'pages/training/detail/trainingdetail': { id: string }
  'pages/train/SignIn/SignIn': { kind: 'theory' | 'practical' | 'examiner'; id: string }
  'pages/appraisal/detail/identityAuth': { data: object }
  'pages/appraisal/detail/Operat': { id: string }
  'pages/appraisal/detail/detailYPF': { id: string }
  'pages/message/messagedetail/messageDetail': { id: string }
}
/**
 * Query for the 'dataCollection' pages of the hazard kinds. Every field is optional, so the
 * compiler also accepts an empty query, and a page cannot rely on any of these values being there.
 * This is the main difference from `RecordQuery`, which requires two of them.
 */
interface SurveyQuery {
  sjly?: string
  sjlyid?: string
  /**
   * Optional here but required in `RecordQuery`. Code that passes a survey query on to an
   * 'AuditList' page must first make sure that this value and `sjly` are present.
   */
  UNIFIEDCODE?: string
  /** 'off': the page opens the record that is stored on the phone. */
  loginStatus?: 'off'
  /** '': the hazard point belongs to no project. */
  projectType?: string
  /**
   * Typed as text, like the other ids in these queries, so a caller that holds a number must
   * convert it first. The type does not tie this field to `projectType` or `PROJECTNAME`: a query
   * with one of them and without the others also compiles.
   */
  PROJECTID?: string
  PROJECTNAME?: string
}
/**
 * Query for the 'AuditList' pages of the hazard kinds. A call without `sjly` or `UNIFIEDCODE` does
 * not compile. The check covers only the presence and the type: an empty string still passes, and
 * a query from outside the compiled code is not checked at all.
 */
interface RecordQuery {
  sjly: string
  /**
   * May be left out even though `sjly` may not, so a page must handle a query that has `sjly`
   * alone.
   */
  sjlyid?: string
  UNIFIEDCODE: string
  /**
   * Accepts any text, so the compiler does not notice a misspelled value here, in contrast to
   * `loginStatus`, where only 'off' compiles.
   */
  origin?: string
  /** 'off': the page opens the record that is stored on the phone. */
  loginStatus?: 'off'
}

/**
 * Gives each route of the table its query type. `(typeof rows)[number][0]` is the union of all
 * routes as exact texts; without `as const` it would be just `string`, and the check of single
 * pages would be lost. For example, 'pages/score/score' is not in `Queries` and gets `QueryInput`,
 * while 'pages/appraisal/detail/Operat' gets { id: string }. Only routes of the table are visited,
 * so a key in `Queries` that matches no row has no effect and causes no error: after a route is
 * renamed in the table, its key there must be renamed too.
 */
type TableRoutes = { [R in (typeof rows)[number][0]]: R extends keyof Queries ? Queries[R] : QueryInput }
/**
 * Adds the routes to the interface `Routes` of the platform types by declaration merging, so that
 * module knows them without importing this table. It must be an interface, because a type alias
 * cannot be merged with an existing declaration. The body is empty since all members come from
 * `TableRoutes`. This has no effect at run time; a new row in the table is enough to add its route
 * to the type.
 */
declare module '@/platform/types' {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type
  interface Routes extends TableRoutes {}
}
