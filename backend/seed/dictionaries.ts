/*
 * Dictionaries of the hazard side: dictionary -> code -> name, in the order in which forms offer the names. The server
 * sends them after a sign-in. For offline work, the initial phone database contains them as well. Some dictionaries
 * have the same entries, because a form and a view can use different dictionaries for the same field.
 */
type Entries = Record<string, string>

/** Entries with the codes A, B, C and so on. */
const letters = (names: string): Entries =>
  Object.fromEntries(names.split(' ').map((name, i) => [String.fromCharCode(65 + i), name]))
/**
 * Like `letters`, but with numbers that count up from `from`: with 1, six names get the codes "1"
 * to "6". JavaScript lists such integer keys in ascending order, which here is also the order of
 * the names.
 */
const digits = (names: string, from = 0): Entries =>
  Object.fromEntries(names.split(' ').map((name, i) => [String(from + i), name]))

/**
 * Records store the letter, so "no" is the non-empty string "B". Compare the code instead of
 * testing whether it is truthy.
 */
const yesNo = letters('是 否')
/**
 * "A" means that something is present, "B" that it is absent.
 */
const measures = letters('有 无')
/**
 * Runs from the largest to the smallest, so "A" is the most severe level and "D" the least. Eight
 * dictionaries share this object, and a change here reaches all of them.
 */
const level = letters('特大型 大型 中型 小型')
const shape = letters('凸形 凹形 直线形 阶梯形 复合形')
/**
 * Runs from good to poor, so here "A" is the harmless end, unlike in `level`.
 */
const stability = letters('稳定性好 稳定性较差 稳定性差')
/**
 * "A" means that the development has stopped, "B" that it goes on.
 */
const growth = letters('停止发展 尚在发展')
/**
 * The code of a name follows from its position: the eleven names get "A" to "K". Append new names
 * at the end, because a name inserted earlier shifts all later codes and changes the meaning of
 * the records that use them.
 */
const triggers = letters('降雨 地震 人工加载 开挖坡脚 坡脚冲刷 坡脚浸润 坡体切割 风化 卸荷 动水压力 爆破振动')
/**
 * `BADGEOLOGICALPHENOMENANS` has a list of its own, because its fourth entry differs from the one
 * here.
 */
const activity = letters('严重 中等 轻微 无')
/**
 * `MIZOGUCHIFANNS` doesn't use this list, because it needs a fourth entry for "none".
 */
const size = letters('大 中 小')
const strength = letters('强 中 弱')
/**
 * Shared by a debris flow dictionary and a risk survey dictionary, as are the three lists that
 * follow. Both sides therefore give a name the same code.
 */
const susceptibility = letters('高易发 中易发 低易发 不易发')
const gullyStage = letters('形成期 发展期 衰退期 停歇期')
const gullyWater = letters('暴雨 冰川 溃决 地下水')
const sediment = letters('面蚀 沟岸崩滑 沟底再搬运')
/**
 * The first four stages get worse from "A" to "D", but "E" is the stage of rest. A higher letter
 * is thus not always a worse state.
 */
const stage = letters('初始蠕变阶段 加速变形阶段 剧烈变形阶段 破坏阶段 休止阶段')
/**
 * Four risk survey dictionaries use this list, so its wording has to fit each kind of hazard that
 * they describe.
 */
const spreading = letters('向前扩展 向后扩展 侧向扩展 双向扩展 不扩展')
/**
 * Single construction measures, with the codes "A" to "N". `prevention` below has the broader
 * choice, in which engineering is one entry of four.
 */
const groundwork = letters(
  '裂缝填埋 地表排水 地下排水 削方减载 坡面防护 反压坡脚 支挡 锚固 灌浆 植树种草 坡改梯 水改旱 减少震动 生物工程',
)
/**
 * Seven dictionaries refer to this object. To give one of them another entry, create a separate
 * list for it instead of extending this one.
 */
const prevention = letters('群测群防 专业监测 搬迁避让 工程治理')
const soilAndRock = letters('黄土 粘性土 碎石土 碎屑岩 碳酸盐岩 岩浆岩 变质岩')
/**
 * Stays a plain text, because `MONITORSUGGESTION` needs the names under two sets of codes. The
 * first name gets both "0" and "A" there, the last one both "3" and "D".
 */
const monitoring = '定期目视巡查 安装简易监测设施 地面位移监测 深部位移监测'
const crackRows = letters('平行 斜列 环围 杂乱')

/**
 * The order of the keys counts, because `codeAt` picks codes by position. Keys such as "1" or "11"
 * come first in ascending order, wherever they are written. Keys such as "01" and letters keep the
 * order in which they are written. Several dictionaries are the same object, so changing an entry
 * of one at run time changes the others too.
 */
export const hazardDictionaries: Record<string, Entries> = {
  // ---- all kinds
  HazardType: {
    '01': '滑坡',
    '02': '崩塌',
    '03': '泥石流',
    '04': '地面塌陷',
    '05': '地面沉降',
    '06': '地裂缝',
    '07': '斜坡',
  },
  DISASTERLEVEL: level,
  DANGERLEVEL: level,
  PREDICTIVESCALELEVEL: level,
  BTGMDJ: level,
  BTXQDJ: level,
  HUAPOLEVEL: level,
  GMLEVEL: level,
  MONOCOLEVEL1TX: level,
  SJLY: {
    1: '速报',
    2: '巡排查',
    3: '地灾调查项目',
    4: '日常管理',
    5: '搬迁避让',
    6: '治理工程',
    7: '风险调查',
    8: '隐患点管理',
    9: '核销管理',
    11: '早期识别',
  },
  XGLX: { I: '批量导入', A: '新增', U: '变更', D: '核销' },
  SHZT: digits('待提交 审批通过 审批不通过 审批中 核查中 已入库 核查不通过 已核销'),
  XCDYY: digits('巡查排查新增 工程治理项目新增 搬迁避让项目新增 调查评价项目新增 监测预警项目新增 其他', 1),
  HIDDENDANGER: yesNo,
  ISRSPNT: yesNo,
  ISMEASURINGPNT: yesNo,
  ISQCQF: yesNo,
  DIZHENLIEDU: letters('Ⅰ Ⅱ Ⅲ Ⅳ Ⅴ Ⅵ Ⅶ Ⅷ Ⅸ Ⅹ Ⅺ Ⅻ'),
  DISASTERBEARINGTYPE: letters(
    '县城 村镇 居民点 学校 矿山 工厂 水库 电站 农田 饮灌渠道 森林 公路 大江大河 铁路 输电线路 通讯设施 国防设施 其他',
  ),
  MICROTOPOGRAPHYBT: letters('陡崖 陡坡 缓坡 平台 陡岩'),
  GROUNDWATERTYPEBT: letters('孔隙水 裂隙水 岩溶水 潜水'),
  POSITIONTORIVERBT: letters('左岸 右岸 凹岸 凸岸'),
  LANDUSAGE: letters('旱地 草地 水田 灌木 森林 裸露 建筑'),
  GROUNDWATEROUTCROP: letters('上升泉 下降泉 溢水点 湿地'),
  GROUNDWATERSUPPLYTYPE: letters('降雨 地表水 融雪 人工'),
  // Old records use digits as codes, and new records use letters.
  MONITORSUGGESTION: { ...digits(monitoring), ...letters(monitoring) },
  MONITORSUGGESTIONBT: letters(monitoring),
  TREATMENTSUGGESTIONBT: prevention,
  MASSMONITORING: letters(
    '村级监测预警 乡级监测预警 县级监测预警 市级监测预警 省级监测预警 国家级监测预警 交通级监测预警',
  ),
  PROFESSIONMONITORING: letters('县级监测预警 市级监测预警 省级监测预警 国家级监测预警'),
  RELOCATIONYH: letters('部分搬迁避让 整村搬迁避让'),
  ENGINEERINGMANAGEMENT: groundwork,

  // ---- slopes, landslides, rockfalls
  SLOPETYPEBT: letters('自然岩质 自然土质 人工岩质 人工土质'),
  SLOPEARCHTYPE_YHD: digits('土质斜坡 碎屑岩斜坡 碳酸盐斜坡 结晶岩斜坡 变质岩斜坡'),
  SLOPEASPECTARCHTYPE: digits(
    '特殊结构斜坡 顺向斜坡 斜向斜坡 平缓层状斜坡 横向斜坡 斜顺向斜坡 斜逆向斜坡 逆向斜坡 反向斜坡',
  ),
  ACCUMULATIONBODYFLATSHAPE: shape,
  HPPX: shape,
  HPPM: shape,
  CONTROLSURFACETYPE: letters('层理面 片理或劈理面 节理裂隙面 覆盖层与基岩接触面 层内错动带 构造错动带 断层 老滑面'),
  ACCUMULATIONBODYASTABLEFACTORBT: triggers,
  INDUCEDFACTOR: triggers,
  INDUCEDFACTOR1: triggers,
  ACCUMULATIONBODYSTABLESTATUSBT: stability,
  ACCUMULATIONBODYSTABLETRENDBT: stability,
  DANGERROCKSTABLESTATUSBT: stability,
  DANGERROCKSTABLETRENDBT: stability,
  CURRENTSTABLESTATUS: stability,
  STABLETREND: stability,
  REINDUCEDPRECENT: size,
  DISTORTIONSIGN1BT: letters('拉张裂缝 剪切裂缝 地面隆起 地面沉降 剥坠落 树木歪斜 建筑变形 冒渗浑水'),
  DISTORTIONACTIVITIESPROGRESS: stage,
  SOILDENSITYDEGREEBT: letters('密 中 稍 松'),
  ROCKSTRUCTURETYPE: letters('整体块状结构 块裂结构 碎裂结构 散体结构'),
  BTTYPE: letters('倾倒式 滑移式 鼓胀式 拉裂式 错断式'),
  LANDSLIPYEARHP: letters('古滑坡 老滑坡 现代滑坡'),
  LANDSLIPKIND: letters('岩质 碎块石 土质'),
  LANDSLIPTYPEHP: letters('推移式滑坡 牵引式滑坡 复合式滑坡'),
  LANDSLIPFLATSHAPE: letters('半圆形 矩形 舌形 不规则形'),
  LANDSLIPBLOCKDEGREE: letters('小于5 5～10 10～50 大于50'),
  SLIPSURFACESHAPE: letters('线形 弧形 阶形 起伏'),
  LANDSLIPSOILNAME: letters('粘土 粉质粘土 含砾粘土'),
  MAINFACTORHP: letters('暴雨 地震 工程活动 其他'),
  NATURALFACTOR: letters('降雨 洪水 崩塌加载 地震 其他'),
  GEOMORPHICFACTORHP: letters('斜坡陡峭 坡脚遭侵蚀 超载堆积 其他'),
  PHYSICALFACTORSHP: letters(
    '风化 融冻 胀缩 累进性破坏造成的抗剪强度降低 孔隙水压力高 洪水冲蚀 水位陡降陡落 地震 其他',
  ),
  GEOLOGICFACTORHP: letters(
    '节理极度发育 结构面走向与坡面平行 结构面倾角小于坡角 软弱基座 透水层下伏隔水层 土体/基岩接触 ' +
      '破碎风化岩/基岩接触 强/弱风化层界面 其他',
  ),
  HUMANFACTORHP: letters('削坡过陡 坡脚开挖 坡后过载 蓄水位降落 植被破坏 爆破振动 渠塘渗漏 灌溉渗漏'),

  // ---- debris flows
  DEBRISFLOWTYPE: letters('泥石流 泥流 水石流'),
  MRIVERLOCATIONNS: letters('左岸 右岸'),
  MIZSECTORLANDTRENDSNS: letters('下切 淤高 稳定'),
  HYDRODYNAMICTYPENS: gullyWater,
  SEDIMENTSUPPLYROUTENS: sediment,
  RECHARGEZONENS: letters('上游 中游 下游'),
  GEOLOGICALSTRUCTURENS: letters('顶沟断层 抬升区 过沟断层 沉降区 褶皱 单斜'),
  SCALEACTIVITYDEGREENS: activity,
  SCALEIANDSLIDENS: size,
  ARTIFICIALABDBODYACTDEGREENS: activity,
  ARTIFICIALABDBODYSCALENS: size,
  NATURALACCACTDEGREENS: activity,
  NATURALACCSCALENS: size,
  BADGEOLOGICALPHENOMENANS: letters('严重 中等 轻微 一般'),
  MIZOGUCHIFANNS: letters('大 中 小 无'),
  NEWCONSTRUCTIONAFFECTNS: letters('强烈上升区 上升区 相对稳定区 沉降区'),
  ROCKFACTORNS: letters('软岩及黄土 软硬相间 风化和节理发育的硬岩 硬岩'),
  TRENCHCCROSSSECTIONALNS: letters('V型谷 拓宽U型谷 复式断面 平坦型'),
  BLOCKDEGREENS: activity,
  PRONEDEGREENS: susceptibility,
  DEVELOPINGSTAGENS: gullyStage,

  // ---- collapses, subsidence, fissures
  MONOCOSHAPE2TX: letters('圆形 方形 矩形 不规则形'),
  MONOCODEVELOPCHANGE2TX: growth,
  DEVELOPINGTX: growth,
  FZBH: growth,
  MONOCOWATLEVCHANGE1TX: letters('趋增强 趋减弱 已停止'),
  ONECRACKFORM1TX: letters('直线 折线 弧线'),
  ONECRACKNATURE1TX: letters('拉张 平移 下错'),
  ONECRACKACTIVITY1: strength,
  CRACKARRFORMTX: crackRows,
  BSLFPLFS: crackRows,
  ARRFORMTX: letters('群集式 长列式 散点式 团聚式'),
  COLLAPSEAREATOPFEATX: letters('平原 山间凹地 河边阶地 山坡 山顶'),
  COLLAPSEGENETICTYPETX: letters('岩溶型塌陷 土洞型塌陷 冒顶型塌陷'),
  KARSTCOROCKDEVELOPDEGREE: strength,
  KARSTCOTRIGGERSPOWERTX: letters('地震 其他振动 地面加载 水库蓄水 其他水位骤变 融蚀剥蚀'),
  HOLECOTRIGGERSPOWER: letters('深井抽水 江河水位变化 地面加载 振动'),
  ROOFFALLCOTRIGGERSPOWER: letters('坑道挖掘顶板冒落 洞室顶部破碎岩土体地下水流强烈不泄'),
  LANDCRACKGENETICTYPEDL: letters('地下开挖引起 抽排地下水引起 地震引起 基底断裂蠕动 胀缩土引起 其他'),
  CRACKTOPTRENDRELADL: letters('平行 横交 斜交'),
  CRACKAREATOPFEADL: letters('平原 山间凹地 河边阶地 山坡 山顶'),
  EXPCONTSOILEXPANSIONDL: strength,
  WATROLEWATERDL: letters('降雨入渗 地表水入渗 抽排地下水 水位升降'),

  // ---- risk surveys
  FXDXPG: letters('极高风险 高风险 中风险 低风险'),
  AvalanHT: letters('岩质 土质 岩土混合'),
  XPJGLX: letters('土质斜坡 岩质斜坡'),
  BTTZXP: letters('黄土斜坡 粘性土斜坡 堆积层斜坡 岩土混合斜坡'),
  BTYZXP: letters('顺向斜坡 反向斜坡 横向斜坡 斜向斜坡 块状结构斜坡'),
  SLIDINGSURFACETYPE: letters('土层内部 岩土接触面 软弱夹层 层面 结构面组合'),
  KUOZHANTYPE: spreading,
  BTYKZ: spreading,
  TXKGZFS: spreading,
  DLFKZFS: spreading,
  HUAPOFACATOR: triggers,
  BTYFYS: triggers,
  DTTXFACTOR: letters('抽排地下水 地下采空 地面加载 振动 降雨 水位骤变'),
  HGWDXPJ: stability,
  HDZT: stage,
  KZJGMLX: letters('层面 节理裂隙面 断层面 卸荷裂隙 软弱夹层'),
  YDXS: letters('倾倒 滑移 坠落 滚动 跳跃'),
  SYLX: gullyWater,
  WYBJFS: sediment,
  FXYFCD: susceptibility,
  FXFZJD: gullyStage,
  YTTTYPE: soilAndRock,
  YTTLX: soilAndRock,
  DLFLX: letters('构造地裂缝 非构造地裂缝 混合型地裂缝'),
  DMCJLX: letters('抽水型沉降 采空型沉降 软土型沉降 构造型沉降'),
  BTCHD: yesNo,
  ISGLPROJECT: yesNo,
  MONITORMEASURE: measures,
  EXPCONTSOILNEWFRAC: measures,
  BTFZCS: measures,
  FANGZHITYPE: prevention,
  BTFZLX: prevention,
  FZLX: prevention,
  LANDSLIPFADVISE: prevention,
  BTFZJY: prevention,
  FZCSJY: prevention,

  // ---- reports, declarations, patrols
  ZXQLX: letters('灾情 险情'),
  QPLX: letters('建房切坡 修路切坡 其他切坡 无切坡'),
  YFYS: letters('降雨 地震 冻融 人类工程活动 其他'),
  SFCGBR: yesNo,
  JCXX: letters('群测群防 专业监测 无监测'),
  SBRSF: letters('群测群防员 村干部 乡镇干部 群众 其他'),
  FHHXTJ: letters('已完成工程治理 已完成搬迁避让 灾害体已消除 威胁对象已消失'),
  FWXZ: letters('已拆除 未拆除 无房屋'),
  /** `isOpen` "1": users can't save the patrol of a watched point if they are more than `distance` km away from it. */
  isOpenDZWL: { isOpen: '0' },
  DZWLDistance: { distance: '2' },
}

/** The code at position `n` of a dictionary. After the last code, counting continues with the first code. */
export function codeAt(list: string, n: number): string {
  // An unknown dictionary name makes this line throw, so a misspelled name in a seed shows up at
  // the start. In `MONITORSUGGESTION` the four digits come before the letters, so position 4 is
  // "A".
  const codes = Object.keys(hazardDictionaries[list])
  // `DISASTERLEVEL` has four codes: position 3 gives "D", and position 5 gives 5 % 4 = 1, which is
  // "B". `n` must be a whole number from 0 up, otherwise the result is undefined.
  return codes[n % codes.length]
}
