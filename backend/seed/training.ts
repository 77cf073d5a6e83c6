/* Notices, training organisations with their classes and courses, and the trainings of the first demo trainee. */
import { DAY_MS, timeOnDay, dayFromNow, HOUR_MS, MINUTE_MS, wholeMinuteFromNow, parseTime, timeFromNow } from '../clock'
import type { Rec, Store } from '../store'
import type { Account } from '../types'
import { createWorktypes } from './worktypes'

/**
 * An organisation takes the entry at its own index modulo 6, and copies the coordinates.
 * `districts` is read with the same index, so both lists need the same length and order: entry 3
 * pairs 泸州市 with 江阳区龙马大道.
 */
const cities: [code: string, name: string, longitude: number, latitude: number][] = [
  ['5101', '成都市', 104.0657, 30.6594],
  ['5107', '绵阳市', 104.7417, 31.464],
  ['5106', '德阳市', 104.3987, 31.1279],
  ['5105', '泸州市', 105.4433, 28.8891],
  ['5111', '乐山市', 103.7613, 29.582],
  ['5115', '宜宾市', 104.6308, 28.7602],
]
const districts = ['高新区天府大道北段', '东区建设路', '经开区长江路', '江阳区龙马大道', '市中区嘉定路', '翠屏区人民路']

/**
 * The position of a name decides the organisation's id, city, phone number and classes. A name
 * inserted in the middle changes all of these for the names after it, so add new ones with care.
 */
const organNames =
  '恒安安全技术培训中心 蜀安职业培训学校 天府安全生产培训学校 川航技能培训中心 安泰安全教育培训学校 华西职业技能培训学校 锦江安全技术培训学校 中建技工培训中心 平安安全技术咨询培训中心 金牛职业培训学校 龙泉工业技工学校 青羊安全培训中心 涪城职业培训学校 科技城安全培训中心 富乐技能培训学校 旌阳安全技术培训中心 东汽技工培训学校 酒城安全培训学校 沱江职业培训学校 嘉州安全技术培训中心 峨眉技工学校 戎州安全培训中心 三江职业技能培训学校 江安化工安全培训中心 长宁安全生产培训学校 待审安全培训中心'.split(
    ' ',
  )

const noticeTitles = [
  '关于开展本季度特种作业人员安全技术考试的通知',
  '关于调整低压电工作业实操考试场地的公告',
  '关于特种作业操作证到期复审的提醒',
  '安全生产培训机构年度评估结果公示',
  '关于做好汛期安全生产培训工作的通知',
  '关于规范培训签到管理的通知',
  '高处作业实操考试评分标准（试行）',
  '关于换证报名材料要求的说明',
]

/**
 * The `g` flag lets the pattern remove both the leading 关于 and the ending, so 关于规范培训签到管理的通知
 * becomes 规范培训签到管理 inside the sentence.
 */
const noticeBody = (title: string) => `
<p>各培训机构、各位学员：</p>
<p>为进一步提高从业人员安全技能，现就<strong>${title.replace(/^关于|的(通知|公告|说明|提醒)$/g, '')}</strong>有关事项通知如下：</p>
<ol><li>请学员按照预约时间到场，并携带本人身份证原件；</li><li>理论考试开始前三十分钟进入考场，迟到十五分钟视为缺考；</li><li>未完成规定学时的，不得参加考试。</li></ol>
<table><tbody><tr><th>科目</th><th>时间</th><th>地点</th></tr><tr><td>理论</td><td>上午 9:00</td><td>第一考点</td></tr><tr><td>实操</td><td>下午 14:00</td><td>第二考点</td></tr></tbody></table>
<p>咨询电话：028-8600 1234。</p>`

/**
 * Notices get older as `n` grows: the first is from yesterday, and each following one is three
 * days earlier. An update comes half an hour after the release.
 */
function notices(): Rec[] {
  const make = (n: number, category: number, prefix: string): Rec => {
    // When the eight titles are used up they repeat with a number, so `n` = 8 gives the first
    // title again with （第9号）.
    const title = noticeTitles[n % noticeTitles.length] + (n < noticeTitles.length ? '' : `（第${n + 1}号）`)
    return {
      id: `${prefix}-${n + 1}`,
      category,
      title,
      source: '安全生产考试中心',
      updateTime: timeOnDay(-n * 3 - 1, 10),
      releaseTime: timeOnDay(-n * 3 - 1, 9.5),
      content: noticeBody(title),
    }
  }
  // The two groups use the same titles and dates, so the prefix keeps their ids apart. `source`
  // must come after the spread to replace the default.
  return [
    ...Array.from({ length: 31 }, (_, n) => make(n, 1, 'notice')),
    ...Array.from({ length: 7 }, (_, n) => ({ ...make(n, 2, 'kpy-notice'), source: '考评管理科' })),
  ]
}

const requirement = '年满18周岁；初中及以上学历；身体健康，无妨碍从事本作业的疾病；提供近期免冠照片'

/**
 * Walks three levels of work types: a category of level 2, its parent as the certificate object,
 * and one of its children as the operation type. Each category used here needs at least one child,
 * or reading `type.name` fails.
 */
function organs(types: Rec[]): { organs: Rec[]; classes: Rec[] } {
  const categories = types.filter((t) => t.category === 2)
  const classes: Rec[] = []
  const rows = organNames.map((name, n): Rec => {
    const [regionCode, city, longitude, latitude] = cities[n % cities.length]
    const address = `${city}${districts[n % districts.length]}${12 + n * 7}号`
    const trainOrganId = `organ-${n + 1}`
    // Organisations have one, two or three classes in turn. The step of 3 moves each class to
    // another category: the third organisation (`n` = 2) starts at index 2 and goes on to 5 and 8,
    // modulo the number of categories.
    for (let k = 0; k < (n % 3) + 1; k++) {
      const category = categories[(n + k * 3) % categories.length]
      const below = types.filter((t) => t.parentId === category.id)
      const type = below[n % below.length]
      // Equals `k` here, so the first class of an organisation is 初训, the second 复训 and the third
      // 换证. It also selects the exam subject.
      const examType = k % 3
      // The scores run from 5.0 down to 3.8. Invitation codes stay unique because `n * 3 + k`
      // leaves room for exactly three classes per organisation.
      classes.push({
        trainTypeId: `class-${n + 1}-${k + 1}`,
        trainOrganId,
        trainTypeName: `${type.name}${['初训', '复训', '换证'][examType]}班`,
        score: (5 - ((n + k) % 7) * 0.2).toFixed(1),
        certObjectId: category.parentId,
        eligibleTypeId: category.id,
        operTypeId: type.id,
        examType,
        examSubject: [2, 0, 2][examType],
        others: 18 + ((n * 5 + k * 11) % 30),
        personNum: 60,
        signupStartDate: dayFromNow(-10 * DAY_MS),
        signupEndDate: dayFromNow(20 * DAY_MS),
        trainStartDate: dayFromNow(-2 * DAY_MS),
        trainEndDate: dayFromNow(45 * DAY_MS),
        trainAddress: address,
        qualAuditDesc: requirement,
        certList: [{ id: `cert-${n + 1}-${k + 1}`, name: '身份证明' }],
        bjInvitationCode: `BJ${1001 + n * 3 + k}`,
      })
    }
    return {
      trainOrganId,
      name,
      address,
      phone: `028-8600${1200 + n}`,
      regionCode,
      longitude,
      latitude,
      auditStatus: name.startsWith('待审') ? 0 : 2,
    }
  })
  return { organs: rows, classes }
}

/**
 * `timeFromNow` expects an offset from the present, so the current time is subtracted from the
 * calculated end. A start at 09:00 with 4 hours gives 13:00.
 */
const after = (start: string, hours: number) => timeFromNow(parseTime(start) + hours * HOUR_MS - Date.now())

/**
 * Courses and theory classes of the demo trainee. Some are under way, so that the trainee can clock in. Others are
 * finished, in the future, or can be booked.
 */
function courses(organ: Rec, trainClass: Rec): { practical: Rec[]; theory: Rec[] } {
  const site = { address: organ.address, longitude: organ.longitude, latitude: organ.latitude }
  // `taken` counts the booked places out of 20. The default leaves 12 free, while 19 leaves one
  // and 20 makes the course full.
  const practical = (n: number, name: string, start: string, taken = 8): Rec => ({
    id: `course-${n}`,
    trainTypeId: trainClass.trainTypeId,
    name,
    content: '工具仪表使用、安全防护、接线与排除故障',
    hours: 4,
    startTime: start,
    endTime: after(start, 4),
    ...site,
    peopleNum: 20,
    taken,
    teacherName: ['王建国', '李秀英', '赵志强'][n % 3],
    teacherPicturePath: '',
    requirement: '穿绝缘鞋和工作服；携带身份证；提前15分钟到场，上课后签到',
  })
  const theory = (n: number, name: string, start: string): Rec => ({
    id: `theory-${n}`,
    trainTypeId: trainClass.trainTypeId,
    name,
    startTime: start,
    endTime: after(start, 3),
    hours: 3,
    ...site,
    teacherName: ['陈国华', '刘芳'][n % 2],
    teacherPicturePath: '',
  })
  // The ids matter, because the bookings and clock-ins in `seedTraining` refer to them. Practical
  // course 1 and theory class 2 have already begun and are still running, and theory class 3
  // starts in 20 minutes.
  return {
    practical: [
      practical(1, '低压电工安全用具使用', wholeMinuteFromNow(-20 * MINUTE_MS)),
      practical(2, '导线连接与绝缘恢复', timeOnDay(2, 9)),
      practical(3, '触电急救与心肺复苏', timeOnDay(-6, 14)),
      practical(4, '电动机控制线路接线', timeOnDay(3, 9)),
      practical(5, '作业现场隐患排查', timeOnDay(4, 14), 19),
      practical(6, '灭火器的选择和使用', timeOnDay(5, 9), 20),
      ...Array.from({ length: 9 }, (_, n) =>
        practical(7 + n, `综合接线练习（${n + 1}）`, timeOnDay(6 + n, n % 2 ? 9 : 14)),
      ),
    ],
    theory: [
      theory(1, '安全生产法律法规', timeOnDay(-5, 9)),
      theory(2, '电工基础知识', wholeMinuteFromNow(-15 * MINUTE_MS)),
      theory(3, '触电事故与急救', wholeMinuteFromNow(20 * MINUTE_MS)),
      theory(4, '防雷与防静电', timeOnDay(3, 14)),
    ],
  }
}

export function seedTraining(store: Store, accounts: Account[]): void {
  const fill = (table: string, rows: Rec[]) => store.rows(table).push(...rows)
  const types = createWorktypes()
  const { organs: organRows, classes } = organs(types)
  fill('notice', notices())
  fill('worktype', types)
  fill('organ', organRows)
  fill('trainClass', classes)

  // The first class belongs to the first organisation, since classes are added in the order of the
  // organisations. So `organRows[0]` supplies the right address for its courses.
  const [first, ...others] = classes
  const { practical, theory } = courses(organRows[0], first)
  fill('course', practical)
  fill('theoryClass', theory)

  const trainee = accounts.find((a) => a.role === 'xy')
  // Without a trainee account the shared tables are still filled, but there are no signups,
  // bookings or clock-ins.
  if (!trainee) return
  const { userId } = trainee
  // The other signups use classes of other organisations. At least four such classes must exist
  // for the calls below.
  const elsewhere = others.filter((c) => c.trainOrganId !== first.trainOrganId)
  const signup = (n: number, c: Rec, status: number): Rec => ({
    trainSignupId: `signup-${n}`,
    userId,
    trainTypeId: c.trainTypeId,
    status,
    signupTime: timeOnDay(-n * 9, 15.5),
    pf: '',
  })
  // Gives each status from 0 to 4 one signup. The class that has the courses gets status 3.
  fill('trainSignup', [
    signup(1, first, 3),
    signup(2, elsewhere[0], 0),
    signup(3, elsewhere[1], 1),
    signup(4, elsewhere[2], 2),
    signup(5, elsewhere[3], 4),
  ])
  // Without a clock-in time, `&&` passes the empty string on, so time and address are either both
  // empty or both filled.
  const booking = (n: number, clockInTime = ''): Rec => ({
    operReserveId: `reserve-${n}`,
    userId,
    courseId: `course-${n}`,
    clockInTime,
    clockInAddress: clockInTime && organRows[0].address,
  })
  // The clock-in time of course 3 repeats the start time given in `courses`, and theory class 1
  // below does the same. Change them together.
  fill('booking', [booking(1), booking(2), booking(3, timeOnDay(-6, 14))])
  fill('theoryClockIn', [
    { id: 'theory-1', userId, clockInTime: timeOnDay(-5, 9), clockInAddress: organRows[0].address },
  ])
}
